import { beautifyLinkSchema, beautifyPartSchema } from "@vantelo/contracts/beautify"
import { naturalNumber, positiveInteger } from "@vantelo/contracts/conventions"
import * as z from "zod"

/** The two files in which the skill pack tells what a deck says and how it looks, as far as they are read. */

const scalar = z.union([z.string(), z.number()])
const font = z.object({ latin: z.string().nullish(), ea: z.string().nullish() })
const counted = <Value extends z.ZodType>(value: Value) => z.array(z.object({ value }))

export type IntakeFont = z.infer<typeof font>

export type IntakeIdentity = z.infer<typeof intakeIdentitySchema>
export const intakeIdentitySchema = z.object({
  slide_count: naturalNumber,
  canvas: z.object({ width_px: positiveInteger, height_px: positiveInteger, aspect: z.number().positive() }),
  theme: z.object({
    palette: z.record(z.string(), z.string()),
    fonts: z.object({ title: font, body: font }),
    sizes: z.object({ title: z.number().positive().optional(), body: z.number().positive().optional() }),
  }),
  observed: z.object({
    colors: counted(z.string()),
    fonts: z.object({ latin: counted(z.string()), ea: counted(z.string()) }),
    sizes_pt: z.array(z.union([z.number(), z.object({ value: z.number() })])),
  }),
})

const picture = z.object({
  file: z.string(),
  x: z.number(),
  y: z.number(),
  width: z.number(),
  height: z.number(),
  alt: z.string(),
  repeated: z.boolean().optional(),
})

export type IntakeSlide = z.infer<typeof slide>
const slide = z.object({
  slide_index: positiveInteger,
  page_type: z.string(),
  slots: z.array(z.object({ slot_id: z.string(), text: z.string(), written: z.string().optional() })),
  tables: z.array(
    z.object({
      table_id: z.string(),
      rows: z.array(
        z.object({ cells: z.array(z.object({ row: naturalNumber, col: naturalNumber, text: z.string() })) }),
      ),
    }),
  ),
  charts: z.array(
    z.object({
      chart_id: z.string(),
      categories: z.array(scalar),
      series: z.array(z.object({ name: scalar.nullable(), values: z.array(z.number().nullable()) })),
    }),
  ),
  diagrams: z.array(z.object({ diagram_id: z.string(), text_items: z.array(z.string()) })),
  parts: z.array(beautifyPartSchema).optional(),
  pictures: z.array(picture).default([]),
  lost_pictures: naturalNumber.optional(),
  notes: z.string().nullish(),
  hidden: z.boolean().optional(),
  links: z.array(beautifyLinkSchema).default([]),
})

export type IntakeLibrary = z.infer<typeof intakeLibrarySchema>
export const intakeLibrarySchema = z.object({
  slide_count: naturalNumber,
  canvas_px: z.object({ width: positiveInteger, height: positiveInteger }),
  slides: z.array(slide),
})
