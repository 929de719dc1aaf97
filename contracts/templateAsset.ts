import * as z from "zod"
import { hexColorSchema, naturalNumber, text, timestampSchema, trimmedText } from "./conventions.ts"
import {
  templateAssetIdSchema,
  templateAssetKindSchema,
  templateContentDigestSchema,
  templateKeySchema,
  templateRuntimeVersionSchema,
} from "./projectTemplate.ts"

/** The templates that projects may start from: those of the presentation runtime and those that the user has published. */

export type UserTemplatePublishedStatus = z.infer<typeof userTemplatePublishedStatusSchema>
export const userTemplatePublishedStatusSchema = z.enum(["PUBLISHED", "UNAVAILABLE", "NEEDS_UPDATE"])

/** A picture of one of the template's pages. */
export type TemplateAssetPreview = z.infer<typeof templateAssetPreviewSchema>
export const templateAssetPreviewSchema = z.strictObject({
  kind: z.literal("svg"),
  dataUrl: text(0, 3_000_000).startsWith("data:image/svg+xml;base64,"),
})

const shortTexts = z.array(trimmedText(1, 80))

const templateFields = z.strictObject({
  schemaVersion: z.literal(1),
  /** "library:" with kind and id, or "user:" with the id. */
  key: templateKeySchema,
  id: templateAssetIdSchema,
  name: trimmedText(1, 160),
  kind: templateAssetKindSchema,
  summary: trimmedText(0, 2000),
  runtimeVersion: templateRuntimeVersionSchema,
  canvasFormat: trimmedText(1, 40).optional(),
  pageCount: z.int().min(0).max(1000).optional(),
  primaryColor: hexColorSchema.optional(),
  keywords: shortTexts.max(32).default([]),
  pageTypes: shortTexts.max(100).default([]),
  preview: templateAssetPreviewSchema.optional(),
})

export type SystemTemplateAsset = z.infer<typeof systemTemplateAssetSchema>
export const systemTemplateAssetSchema = templateFields.extend({ source: z.literal("system") })

export type UserTemplateAsset = z.infer<typeof userTemplateAssetSchema>
export const userTemplateAssetSchema = templateFields.extend({
  source: z.literal("user"),
  status: userTemplatePublishedStatusSchema,
  contentDigest: templateContentDigestSchema,
  createdAt: timestampSchema,
  updatedAt: timestampSchema,
})

export type TemplateAsset = z.infer<typeof templateAssetSchema>
export const templateAssetSchema = z.discriminatedUnion("source", [systemTemplateAssetSchema, userTemplateAssetSchema])

export type TemplateCatalogSnapshot = z.infer<typeof templateCatalogSnapshotSchema>
export const templateCatalogSnapshotSchema = z.strictObject({
  schemaVersion: z.literal(1),
  runtimeVersion: templateRuntimeVersionSchema,
  templates: z.array(templateAssetSchema).max(2000),
  /** Templates that exist but could not be read. */
  unavailableCount: naturalNumber,
})
