import * as z from "zod"
import { capabilityOf } from "./capability.ts"
import { channel, channelsWith } from "./channel.ts"
import { confirmUiConfirmPayloadSchema } from "./confirmUi.ts"
import { finalConfirmPayloadSchema, stage2RecommendationsResponseSchema } from "./confirmUiDesign.ts"
import {
  stage1ConfirmPayloadSchema,
  stage1RecommendationsResponseSchema,
  templateModeSchema,
} from "./confirmUiStrategy.ts"
import { naturalNumber, nonEmptyString, text, trimmedText, uuidSchema } from "./conventions.ts"
import { apiVersionSchema, responseOf } from "./envelope.ts"
import { standardOutlineItemsSchema } from "./outline.ts"
import { MOST_STANDARD_SOURCES, standardSourceItemSchema } from "./projectSource.ts"
import { projectTemplateBindingSchema, templateAssetKindSchema } from "./projectTemplate.ts"
import {
  vanteloWorkspaceErrorResponseSchema,
  vanteloWorkspaceProjectRequestSchema,
  workspaceCommandErrors,
} from "./workspace.ts"

/** Turning source documents into a deck, from import over two confirmations to the start of generation. */

export type StandardWorkflowCapability = z.infer<typeof standardWorkflowCapabilitySchema>
export const standardWorkflowCapabilitySchema = capabilityOf(
  z.enum([
    "PROJECT_STATE_UNAVAILABLE",
    "SOURCE_PARSER_RUNTIME_UNAVAILABLE",
    "AGENT_ANALYSIS_RUNTIME_UNAVAILABLE",
    "DAZ_UREZID_RUNTIME_UNAVAILABLE",
  ]),
)

/** A template that the user may choose. Pages don't learn where it lies on disk. */
export type StandardTemplateCandidate = z.infer<typeof standardTemplateCandidateSchema>
export const standardTemplateCandidateSchema = z.strictObject({
  key: nonEmptyString,
  label: nonEmptyString,
  /** "explicit" is a user template that was named for this project. */
  source: z.enum(["library", "explicit"]),
  kind: templateAssetKindSchema,
  /** Candidates of one bundle belong together. */
  bundle: nonEmptyString,
})

const candidates = z.array(standardTemplateCandidateSchema)

export type StandardStage1Recommendation = z.infer<typeof standardStage1RecommendationSchema>
export const standardStage1RecommendationSchema = stage1RecommendationsResponseSchema.extend({
  template_options: z.strictObject({
    default_mode: templateModeSchema,
    library: z.strictObject({ brand: candidates, style: candidates, layout: candidates, deck: candidates }),
    explicit: candidates,
    preselected_keys: z.array(nonEmptyString),
  }),
})

/** Proof that a confirmation answers the question that is open now. Echoed as it came. */
const challenge = text(32, 512)

const openConfirmation = { confirmationId: uuidSchema, projectRevision: naturalNumber, challenge }

/** Where the workflow stands. */
export type StandardWorkflowConfirmation = z.infer<typeof standardWorkflowConfirmationSchema>
export const standardWorkflowConfirmationSchema = z.discriminatedUnion("stage", [
  z.strictObject({
    stage: z.literal("stage1"),
    ...openConfirmation,
    recommendation: standardStage1RecommendationSchema,
    draft: stage1ConfirmPayloadSchema,
  }),
  z.strictObject({
    stage: z.literal("final"),
    ...openConfirmation,
    recommendation: stage2RecommendationsResponseSchema,
    draft: finalConfirmPayloadSchema,
  }),
  z.strictObject({
    stage: z.literal("preparing"),
    projectRevision: naturalNumber,
    reason: z.literal("AGENT_ANALYSIS_RUNTIME_UNAVAILABLE").optional(),
    /** What the agent writes, once the documents are understood. */
    writing: z.literal("outline").optional(),
  }),
  z.strictObject({ stage: z.literal("outline-missing"), projectRevision: naturalNumber }),
  z.strictObject({
    stage: z.literal("unavailable"),
    projectRevision: naturalNumber,
    reason: z.enum(["SOURCE_PARSER_RUNTIME_UNAVAILABLE", "DAZ_UREZID_RUNTIME_UNAVAILABLE"]),
  }),
  z.strictObject({ stage: z.literal("completed"), projectRevision: naturalNumber }),
])

export type StandardWorkflowWorkspace = z.infer<typeof standardWorkflowWorkspaceSchema>
export const standardWorkflowWorkspaceSchema = z.strictObject({
  projectId: nonEmptyString,
  projectName: trimmedText(1, 200),
  projectRevision: naturalNumber,
  template: projectTemplateBindingSchema.optional(),
  sources: z.array(standardSourceItemSchema).max(MOST_STANDARD_SOURCES),
  /** Empty until an outline is published. */
  outline: z.union([z.tuple([]), standardOutlineItemsSchema]),
  confirmation: standardWorkflowConfirmationSchema,
  capabilities: z.strictObject({
    importSources: standardWorkflowCapabilitySchema,
    retrySource: standardWorkflowCapabilitySchema,
  }),
})

/** Every command names the revision that the user saw, and is refused once the project has moved on. */
const onRevision = { projectId: nonEmptyString, projectRevision: naturalNumber }

export const importStandardSourcesRequestSchema = z.strictObject(onRevision)

export type RetryStandardSourceRequest = z.infer<typeof retryStandardSourceRequestSchema>
export const retryStandardSourceRequestSchema = z.strictObject({ ...onRevision, sourceId: uuidSchema })

export const regenerateStandardOutlineRequestSchema = z.strictObject(onRevision)

export type SaveStandardOutlineRequest = z.infer<typeof saveStandardOutlineRequestSchema>
export const saveStandardOutlineRequestSchema = z.strictObject({ ...onRevision, pages: standardOutlineItemsSchema })

export type ConfirmStandardStageRequest = z.infer<typeof confirmStandardStageRequestSchema>
export const confirmStandardStageRequestSchema = z.strictObject({
  projectId: nonEmptyString,
  ...openConfirmation,
  payload: confirmUiConfirmPayloadSchema,
})

export type StandardWorkflowCommandResult = z.infer<typeof standardWorkflowCommandResultSchema>
export const standardWorkflowCommandResultSchema = z.strictObject({
  projectRevision: naturalNumber,
  importedCount: naturalNumber.optional(),
  parsedCount: naturalNumber.optional(),
  failedCount: naturalNumber.optional(),
})

const schemaVersion = apiVersionSchema

export const vanteloStandardImportRequestSchema = importStandardSourcesRequestSchema.extend({ schemaVersion })
export const vanteloStandardAnalyzeRequestSchema = vanteloStandardImportRequestSchema
export const vanteloStandardRemoveSourceRequestSchema = retryStandardSourceRequestSchema.extend({ schemaVersion })
export const vanteloStandardRetrySourceRequestSchema = retryStandardSourceRequestSchema.extend({ schemaVersion })
export const vanteloStandardSaveOutlineRequestSchema = saveStandardOutlineRequestSchema.extend({ schemaVersion })
export const vanteloStandardConfirmRequestSchema = confirmStandardStageRequestSchema.extend({ schemaVersion })
export const vanteloStandardRegenerateOutlineRequestSchema = regenerateStandardOutlineRequestSchema.extend({
  schemaVersion,
})

export const vanteloStandardWorkspaceResponseSchema = responseOf(
  z.object({ standard: standardWorkflowWorkspaceSchema }),
  vanteloWorkspaceErrorResponseSchema,
)
export const vanteloStandardCommandResponseSchema = responseOf(
  z.object({ result: standardWorkflowCommandResultSchema }),
  vanteloWorkspaceErrorResponseSchema,
)

const command = channelsWith(() => vanteloStandardCommandResponseSchema, workspaceCommandErrors)

export const standardWorkflowChannels = {
  standardLoad: channel(
    "vantelo:workspace:standard-load",
    () => vanteloWorkspaceProjectRequestSchema,
    () => vanteloStandardWorkspaceResponseSchema,
    ["INVALID_REQUEST", "PROJECT_NOT_FOUND", "WORKSPACE_QUERY_FAILED"],
  ),
  standardAnalyze: command("vantelo:workspace:standard-analyze", () => vanteloStandardAnalyzeRequestSchema),
  standardRemoveSource: command(
    "vantelo:workspace:standard-remove-source",
    () => vanteloStandardRemoveSourceRequestSchema,
  ),
  standardImport: command("vantelo:workspace:standard-import", () => vanteloStandardImportRequestSchema),
  standardRetrySource: command(
    "vantelo:workspace:standard-retry-source",
    () => vanteloStandardRetrySourceRequestSchema,
  ),
  standardSaveOutline: command(
    "vantelo:workspace:standard-save-outline",
    () => vanteloStandardSaveOutlineRequestSchema,
  ),
  standardConfirm: command("vantelo:workspace:standard-confirm", () => vanteloStandardConfirmRequestSchema),
  standardRegenerateOutline: command(
    "vantelo:workspace:standard-regenerate-outline",
    () => vanteloStandardRegenerateOutlineRequestSchema,
  ),
}
