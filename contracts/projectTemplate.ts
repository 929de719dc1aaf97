import * as z from "zod"
import { trimmedText } from "./conventions.ts"

/** How a project refers to the system or user template that it was created with. */

export type TemplateAssetKind = z.infer<typeof templateAssetKindSchema>
export const templateAssetKindSchema = z.enum(["brand", "style", "layout", "deck"])

/** Ids of templates and drafts name folders. */
export const isSafeTemplateId = (id: string) => id !== "." && id !== ".." && !/[/\\\0]/.test(id)

export const safeTemplateIdSchema = (message: string) => trimmedText(1, 120).refine(isSafeTemplateId, { message })

export const templateAssetIdSchema = safeTemplateIdSchema("Template ID must be a safe directory name")

export const templateKeySchema = trimmedText(1, 180)
export const templateRuntimeVersionSchema = trimmedText(1, 80)

/** The digest of a user template's folder. Stored ones may be written in capitals. */
export const templateContentDigestSchema = z.string().regex(/^[0-9a-f]{64}$/i)

export const systemTemplateSelectionSchema = z.strictObject({
  key: templateKeySchema,
  runtimeVersion: templateRuntimeVersionSchema,
})

/** The template that the user picks for a new project. Without a `source` it is a system template. */
export type ProjectTemplateSelection = z.infer<typeof projectTemplateSelectionSchema>
export const projectTemplateSelectionSchema = z.discriminatedUnion("source", [
  systemTemplateSelectionSchema.extend({ source: z.literal("system").optional() }),
  systemTemplateSelectionSchema.extend({ source: z.literal("user"), contentDigest: templateContentDigestSchema }),
])

const boundTemplate = z.strictObject({
  key: templateKeySchema,
  id: templateAssetIdSchema,
  name: trimmedText(1, 160),
  kind: templateAssetKindSchema,
  runtimeVersion: templateRuntimeVersionSchema,
})

/** The template that a project keeps, as it was when the project was created. */
export type ProjectTemplateBinding = z.infer<typeof projectTemplateBindingSchema>
export const projectTemplateBindingSchema = z.discriminatedUnion("source", [
  boundTemplate.extend({ source: z.literal("system") }),
  boundTemplate.extend({ source: z.literal("user"), contentDigest: templateContentDigestSchema }),
])
