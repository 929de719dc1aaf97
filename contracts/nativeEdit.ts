import * as z from "zod"
import {
  allDifferent,
  countsFromOne,
  naturalNumber,
  positiveInteger,
  sha256Schema,
  trimmedText,
} from "./conventions.ts"

/**
 * The round trip of a user's own deck: the runtime turns each slide into an SVG to edit and exports those back, carrying
 * over untouched slides as they are. These records tell later whether it did.
 */

const svgFileName = z
  .string()
  .trim()
  .regex(/^[A-Za-z0-9][A-Za-z0-9._-]{0,199}\.svg$/)

/** The deck as it was converted. Nothing is applied once an SVG differs from its `initialSha256`. */
export const nativeEditRoundtripWorkspaceSchema = z
  .strictObject({
    schemaVersion: z.literal(1),
    sourceFileName: trimmedText(1, 500),
    sourceSha256: sha256Schema,
    roster: z
      .array(z.strictObject({ sourceSlide: positiveInteger, svgFileName, initialSha256: sha256Schema }))
      .min(1)
      .max(500),
  })
  .refine(({ roster }) => allDifferent(roster.map((entry) => entry.sourceSlide)), {
    path: ["roster"],
    message: "round-trip source slides must be unique",
  })
  .refine(({ roster }) => allDifferent(roster.map((entry) => entry.svgFileName)), {
    path: ["roster"],
    message: "round-trip SVG files must be unique",
  })

/** From which source slide each page of the output is made. A slide may serve several pages, an SVG only one. */
export type NativeEditPagePlan = z.infer<typeof nativeEditPagePlanSchema>
export const nativeEditPagePlanSchema = z
  .strictObject({
    schemaVersion: z.literal(1),
    pages: z
      .array(
        z.strictObject({
          outputPage: positiveInteger,
          sourceSlide: positiveInteger,
          svgFileName,
          mode: z.enum(["referenced", "edited"]),
        }),
      )
      .min(1)
      .max(500),
  })
  .refine(({ pages }) => countsFromOne(pages.map((page) => page.outputPage)), {
    path: ["pages"],
    message: "output pages must be contiguous and ordered",
  })
  .refine(({ pages }) => allDifferent(pages.map((page) => page.svgFileName)), {
    path: ["pages"],
    message: "every output page requires a distinct SVG file",
  })

const classifications = ["passthrough", "cloned-passthrough", "patched", "rebuilt"] as const

const summaryKeys = {
  passthrough: "passthrough",
  "cloned-passthrough": "clonedPassthrough",
  patched: "patched",
  rebuilt: "rebuilt",
} as const

/** How the export treated each page. */
export type NativeEditExportReceipt = z.infer<typeof nativeEditExportReceiptSchema>
export const nativeEditExportReceiptSchema = z
  .strictObject({
    schemaVersion: z.literal(1),
    outputPages: positiveInteger,
    summary: z.strictObject({
      passthrough: naturalNumber,
      clonedPassthrough: naturalNumber,
      patched: naturalNumber,
      rebuilt: naturalNumber,
    }),
    pages: z
      .array(
        z.strictObject({
          outputPage: positiveInteger,
          sourceSlide: positiveInteger,
          svgFileName,
          classification: z.enum(classifications),
          unchangedObjectCount: naturalNumber,
          editedObjectCount: naturalNumber,
          deletedObjectCount: naturalNumber,
        }),
      )
      .min(1)
      .max(500),
  })
  .refine(({ pages, outputPages }) => pages.length === outputPages, {
    path: ["pages"],
    message: "receipt page count must match outputPages",
  })
  .refine(({ pages }) => countsFromOne(pages.map((page) => page.outputPage)), {
    path: ["pages"],
    message: "receipt pages must be contiguous and ordered",
  })
  .refine(
    ({ summary, outputPages }) =>
      summary.passthrough + summary.clonedPassthrough + summary.patched + summary.rebuilt === outputPages,
    { path: ["summary"], message: "receipt summary must classify every page" },
  )
  .refine(
    ({ summary, pages }) =>
      classifications.every(
        (each) => summary[summaryKeys[each]] === pages.filter((page) => page.classification === each).length,
      ),
    { path: ["summary"], message: "receipt summary must match page classifications" },
  )
  .refine(({ pages }) => allDifferent(pages.map((page) => page.svgFileName)), {
    path: ["pages"],
    message: "receipt SVG files must be unique",
  })
