import * as z from "zod"
import {
  naturalNumber,
  nonEmptyString,
  positiveInteger,
  text,
  timestampSchema,
  trimmedText,
  uuidSchema,
} from "./conventions.ts"

/** The plan of a deck: what each of its pages is for. */

export const OUTLINE_PAGE_TYPE_VALUES = [
  "cover",
  "toc",
  "section",
  "content",
  "data",
  "comparison",
  "process",
  "timeline",
  "case",
  "summary",
  "ending",
  "custom",
] as const

export type OutlinePageType = z.infer<typeof outlinePageTypeSchema>
export const outlinePageTypeSchema = z.enum(OUTLINE_PAGE_TYPE_VALUES)

/** One page of a stored outline, which belongs to one revision of its project. */
export type OutlinePage = z.infer<typeof outlinePageSchema>
export const outlinePageSchema = z.object({
  id: uuidSchema,
  projectId: nonEmptyString,
  projectRevision: naturalNumber,
  pageNumber: positiveInteger,
  pageType: outlinePageTypeSchema,
  title: trimmedText(1, 200),
  purpose: text(0, 1000),
  locked: z.boolean(),
  updatedAt: timestampSchema,
})

/** One page of the outline as the user edits it. */
export type StandardOutlineItem = z.infer<typeof standardOutlineItemSchema>
export const standardOutlineItemSchema = outlinePageSchema
  .pick({ id: true, pageNumber: true, pageType: true, title: true, purpose: true, locked: true })
  .strict()

interface OutlineMessages {
  readonly misnumbered: string
  readonly repeated: string
}

/** Reports every page that is out of place and every id that stood on an earlier page. */
const inOrder =
  ({ misnumbered, repeated }: OutlineMessages) =>
  (pages: readonly { readonly id: string; readonly pageNumber: number }[], context: z.RefinementCtx) => {
    const earlier = new Set<string>()
    for (const [index, { id, pageNumber }] of pages.entries()) {
      if (pageNumber !== index + 1)
        context.addIssue({ code: "custom", path: [index, "pageNumber"], message: misnumbered })
      if (earlier.has(id)) context.addIssue({ code: "custom", path: [index, "id"], message: repeated })
      earlier.add(id)
    }
  }

export const standardOutlineSchema = z
  .array(outlinePageSchema)
  .min(8)
  .max(40)
  .superRefine(inOrder({ misnumbered: "Outline pages must be consecutive", repeated: "Outline IDs must be unique" }))

export const standardOutlineItemsSchema = z
  .array(standardOutlineItemSchema)
  .min(8)
  .max(40)
  .superRefine(
    inOrder({
      misnumbered: "Outline page numbers must be contiguous",
      repeated: "Outline page IDs must be unique",
    }),
  )
