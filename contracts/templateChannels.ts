import * as z from "zod"
import { channel, channelsWith } from "./channel.ts"
import { trimmedText } from "./conventions.ts"
import { apiVersionSchema, errorOf, failureOf, strictResponseOf } from "./envelope.ts"
import { safeTemplateIdSchema, templateAssetKindSchema } from "./projectTemplate.ts"
import { slidePictureSchema } from "./slidePictures.ts"
import { templateAssetSchema, templateCatalogSnapshotSchema } from "./templateAsset.ts"
import { userTemplateDraftSchema } from "./userTemplateDraft.ts"

/** How pages show the templates and make new ones. Everything in this area is strict. */

const schemaVersion = apiVersionSchema
const templateId = safeTemplateIdSchema("Template ID must be safe")

const isPlainName = (name: string) => !/[/\\\0]/.test(name)

/** Names a file that the user chose in the native dialog of the same window. Pages can't name others. */
const pickedFileToken = trimmedText(1, 240).refine(isPlainName, { message: "Picked file token must be opaque" })

const fileName = (ending: RegExp, message: string) =>
  trimmedText(1, 260).refine((name) => isPlainName(name) && ending.test(name), { message })

const pptxName = fileName(/\.pptx$/i, "Template source must be a PPTX filename")
const logoName = fileName(/\.(png|jpe?g|svg)$/i, "Template logo must be a supported image filename")

export const vanteloTemplateCatalogRequestSchema = z.strictObject({ schemaVersion })

export const vanteloTemplateDetailRequestSchema = z.strictObject({ schemaVersion, templateId })

export const vanteloUserTemplateCreateDraftRequestSchema = z.strictObject({
  schemaVersion,
  pickedFileToken,
  sourceName: pptxName,
  brief: trimmedText(0, 2000).optional(),
  logo: z.strictObject({ pickedFileToken, sourceName: logoName }).optional(),
})

export const vanteloUserTemplateDraftRequestSchema = z.strictObject({ schemaVersion, draftId: templateId })

export const vanteloUserTemplateConfirmBriefRequestSchema = z.strictObject({
  schemaVersion,
  draftId: templateId,
  kind: templateAssetKindSchema,
})

export const vanteloUserTemplatePublishRequestSchema = z.strictObject({
  schemaVersion,
  draftId: templateId,
  name: trimmedText(1, 160),
  saveWithWarnings: z.boolean().default(false),
})

export const vanteloUserTemplateEditRequestSchema = z.strictObject({
  schemaVersion,
  templateId,
  name: trimmedText(1, 160),
  summary: trimmedText(0, 2000),
  scenarioTags: z.array(trimmedText(1, 80)).max(32),
  coverToken: pickedFileToken.optional(),
})

export const vanteloUserTemplateUpdateRequestSchema = z.strictObject({
  schemaVersion,
  templateId,
  pickedFileToken,
  sourceName: pptxName,
})

export const vanteloUserTemplateRepairRequestSchema = vanteloTemplateDetailRequestSchema

export const vanteloTemplateCatalogResponseSchema = strictResponseOf(
  z.strictObject({
    catalog: templateCatalogSnapshotSchema,
    drafts: z.array(userTemplateDraftSchema).max(100).default([]),
  }),
  failureOf(errorOf(["INVALID_REQUEST", "TEMPLATE_CATALOG_UNAVAILABLE", "TEMPLATE_CATALOG_FAILED"]).strict()).strict(),
)

export const vanteloTemplateDetailResponseSchema = strictResponseOf(
  z.strictObject({ template: templateAssetSchema }),
  failureOf(errorOf(["INVALID_REQUEST", "TEMPLATE_NOT_FOUND", "TEMPLATE_CATALOG_FAILED"]).strict()).strict(),
)

const mutationErrors = [
  "INVALID_REQUEST",
  "TEMPLATE_NOT_FOUND",
  "TEMPLATE_NAME_CONFLICT",
  "TEMPLATE_TASK_ACTIVE",
  "TEMPLATE_RUNTIME_UNAVAILABLE",
  "TEMPLATE_VALIDATION_BLOCKED",
  "DISK_FULL",
  "TEMPLATE_OPERATION_FAILED",
] as const

export const userTemplateMutationErrorSchema = errorOf(mutationErrors).strict()

const mutationFailure = failureOf(userTemplateMutationErrorSchema).strict()

export const vanteloUserTemplateDraftResponseSchema = strictResponseOf(
  z.strictObject({ draft: userTemplateDraftSchema }),
  mutationFailure,
)
export const vanteloUserTemplateAssetResponseSchema = strictResponseOf(
  z.strictObject({ template: templateAssetSchema }),
  mutationFailure,
)
export const vanteloUserTemplateDeleteResponseSchema = strictResponseOf(
  z.strictObject({ deletedId: templateId }),
  mutationFailure,
)

/** The pages that the agent has drawn for a template by now. */
export const vanteloUserTemplatePicturesResponseSchema = strictResponseOf(
  z.strictObject({ pages: z.array(slidePictureSchema) }),
  mutationFailure,
)

const draftCommand = channelsWith(() => vanteloUserTemplateDraftResponseSchema, mutationErrors)

export const VANTELO_TEMPLATE_IPC = {
  list: channel(
    "vantelo:template:list",
    () => vanteloTemplateCatalogRequestSchema,
    () => vanteloTemplateCatalogResponseSchema,
    ["INVALID_REQUEST", "TEMPLATE_CATALOG_FAILED"],
  ),
  detail: channel(
    "vantelo:template:detail",
    () => vanteloTemplateDetailRequestSchema,
    () => vanteloTemplateDetailResponseSchema,
    ["INVALID_REQUEST", "TEMPLATE_NOT_FOUND", "TEMPLATE_CATALOG_FAILED"],
  ),
  pictures: channel(
    "vantelo:template:pictures",
    () => vanteloUserTemplateDraftRequestSchema,
    () => vanteloUserTemplatePicturesResponseSchema,
    mutationErrors,
  ),
  createDraft: draftCommand("vantelo:template:create-draft", () => vanteloUserTemplateCreateDraftRequestSchema),
  confirmBrief: draftCommand("vantelo:template:confirm-brief", () => vanteloUserTemplateConfirmBriefRequestSchema),
  pause: draftCommand("vantelo:template:pause", () => vanteloUserTemplateDraftRequestSchema),
  resume: draftCommand("vantelo:template:resume", () => vanteloUserTemplateDraftRequestSchema),
  publish: channel(
    "vantelo:template:publish",
    () => vanteloUserTemplatePublishRequestSchema,
    () => vanteloUserTemplateAssetResponseSchema,
    mutationErrors,
  ),
  edit: channel(
    "vantelo:template:edit",
    () => vanteloUserTemplateEditRequestSchema,
    () => vanteloUserTemplateAssetResponseSchema,
    mutationErrors,
  ),
  update: draftCommand("vantelo:template:update", () => vanteloUserTemplateUpdateRequestSchema),
  repair: draftCommand("vantelo:template:repair", () => vanteloUserTemplateRepairRequestSchema),
  deleteDraft: channel(
    "vantelo:template:delete-draft",
    () => vanteloUserTemplateDraftRequestSchema,
    () => vanteloUserTemplateDeleteResponseSchema,
    mutationErrors,
  ),
  deleteTemplate: channel(
    "vantelo:template:delete",
    () => vanteloTemplateDetailRequestSchema,
    () => vanteloUserTemplateDeleteResponseSchema,
    mutationErrors,
  ),
} as const
