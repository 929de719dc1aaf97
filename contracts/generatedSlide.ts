import * as z from "zod"
import { nonEmptyString, positiveInteger, timestampSchema, uuidSchema } from "./conventions.ts"

export const SLIDE_PAGE_ROLE_VALUES = ["cover", "toc", "section", "content", "ending"] as const

export type SlidePageRole = z.infer<typeof slidePageRoleSchema>
export const slidePageRoleSchema = z.enum(SLIDE_PAGE_ROLE_VALUES)

/**
 * One generated page of a deck. Page numbers in keys and file names have as many digits as the deck's page count, at
 * least two: page 3 of 12 is "P03", and its file "svg_output/03_content.svg".
 */
export type GeneratedSlide = z.infer<typeof generatedSlideSchema>
export const generatedSlideSchema = z.strictObject({
  id: uuidSchema,
  projectId: nonEmptyString,
  pageKey: z.string().regex(/^P\d{2,}$/),
  pageIndex: positiveInteger,
  pageType: slidePageRoleSchema,
  status: z.literal("GENERATED"),
  svgSourcePath: z.string().regex(/^svg_output\/[0-9]+_[a-z]+\.svg$/),
  createdAt: timestampSchema,
  updatedAt: timestampSchema,
})
