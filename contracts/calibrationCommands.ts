import * as z from "zod"
import {
  calibrationErrorCodeSchema,
  calibrationFocusSchema,
  calibrationPageIdsSchema,
  calibrationScopeSchema,
  deliveryCalibrationWorkspaceSchema,
  otherReasonHasNote,
  otherReasonNeedsNote,
  warningAcceptanceReasonSchema,
} from "./calibration.ts"
import { channel } from "./channel.ts"
import { identifierSchema, previewUrlSchema, sha256Schema, text, trimmedText, uuidSchema } from "./conventions.ts"
import { apiVersionSchema, failureOf, strictResponseOf } from "./envelope.ts"
import { vanteloProjectGetRequestSchema } from "./projectChannels.ts"
import {
  agentEditCommandSchema,
  aiSlideEditRequestSchema,
  svgColorSchema,
  svgElementIdSchema,
  svgNumberSchema,
  svgSizeSchema,
} from "./slideEditing.ts"
import { workflowSnapshotSchema } from "./workflowRun.ts"

/**
 * What the calibration page asks for: commands are carried out at once and answered with the whole workspace, tasks go
 * on in the background.
 */

export const elementIdSchema = svgElementIdSchema
export const coordinateSchema = svgNumberSchema
export const sizeSchema = svgSizeSchema
export const colorSchema = svgColorSchema

/** A change by hand. Each kind becomes one of the edit commands of a page. */
export type CalibrationElementChange = z.infer<typeof calibrationElementChangeSchema>
export const calibrationElementChangeSchema = z.discriminatedUnion("kind", [
  z.strictObject({ kind: z.literal("TEXT"), elementId: elementIdSchema, value: text(0, 10_000) }),
  z.strictObject({ kind: z.literal("MOVE"), elementId: elementIdSchema, dx: coordinateSchema, dy: coordinateSchema }),
  z.strictObject({ kind: z.literal("RESIZE"), elementId: elementIdSchema, width: sizeSchema, height: sizeSchema }),
  z
    .strictObject({
      kind: z.literal("COLOR"),
      elementId: elementIdSchema,
      fill: colorSchema.optional(),
      stroke: colorSchema.optional(),
    })
    .refine(({ fill, stroke }) => fill !== undefined || stroke !== undefined, {
      message: "Color change requires fill or stroke",
    }),
  z.strictObject({ kind: z.literal("REPLACE_IMAGE"), elementId: elementIdSchema, resourceId: uuidSchema }),
  z.strictObject({
    kind: z.literal("LAYER"),
    elementId: elementIdSchema,
    position: z.enum(["FRONT", "BACK", "FORWARD", "BACKWARD"]),
  }),
  z.strictObject({ kind: z.literal("DELETE"), elementId: elementIdSchema }),
])

/** The project, and the version on which the user acted: one that is no longer current refuses the command. */
export const commandBase = { projectId: identifierSchema, calibrationVersionId: uuidSchema }

const command = <const Type extends string, Fields extends z.ZodRawShape>(type: Type, fields: Fields) =>
  z.strictObject({ type: z.literal(type), ...commandBase, ...fields })

export type CommandOf<Type extends CalibrationCommand["type"]> = Extract<CalibrationCommand, { type: Type }>
export type CalibrationCommand = z.infer<typeof calibrationCommandSchema>
export const calibrationCommandSchema = z.discriminatedUnion("type", [
  z.strictObject({ type: z.literal("SET_FOCUS"), projectId: identifierSchema, focus: calibrationFocusSchema }),
  command("APPLY_ELEMENT_CHANGE", { pageId: uuidSchema, change: calibrationElementChangeSchema }),
  command("UNDO_DRAFT", { pageId: uuidSchema }),
  command("REDO_DRAFT", { pageId: uuidSchema }),
  command("RETRY_DRAFT_SAVE", { pageId: uuidSchema }),
  command("CHECKPOINT_DRAFT", { pageId: uuidSchema }),
  command("ACCEPT_PROPOSAL", { proposalId: uuidSchema }),
  command("REJECT_PROPOSAL", { proposalId: uuidSchema }),
  command("CANCEL_PROPOSAL", { proposalId: uuidSchema }),
  command("SHRINK_PROPOSAL", { proposalId: uuidSchema, pageIds: calibrationPageIdsSchema }),
  command("ACCEPT_WARNING", {
    evidenceId: uuidSchema,
    issueId: identifierSchema,
    reason: warningAcceptanceReasonSchema,
    note: trimmedText(1, 1000).optional(),
  }).refine(otherReasonHasNote, otherReasonNeedsNote),
  command("REVOKE_WARNING_ACCEPTANCE", { acceptanceId: uuidSchema }),
  command("CONFIRM_DELIVERY", { evidenceId: uuidSchema }),
  command("RESTORE_VERSION", { restoreVersionId: uuidSchema }),
])

const proposalRequest = { scope: calibrationScopeSchema, instruction: trimmedText(1, 2000) }

export type CalibrationTask = z.infer<typeof calibrationTaskSchema>
export const calibrationTaskSchema = z.discriminatedUnion("type", [
  command("REQUEST_LOCAL_CALIBRATION", proposalRequest).refine(
    ({ scope }) => scope.kind === "ELEMENT" || scope.kind === "PAGE",
    { path: ["scope"], message: "Local calibration requires an element or page scope" },
  ),
  command("REQUEST_DECK_CALIBRATION", proposalRequest).refine(
    ({ scope }) => scope.kind === "SELECTED_PAGES" || scope.kind === "DECK",
    { path: ["scope"], message: "Deck calibration requires selected pages or deck scope" },
  ),
  command("RUN_QUALITY_CHECK", {
    scope: z.discriminatedUnion("kind", [
      z.strictObject({ kind: z.literal("AFFECTED_PAGES"), pageIds: calibrationPageIdsSchema }),
      z.strictObject({ kind: z.literal("FINAL") }),
    ]),
  }),
  command("EXPORT_PRESENTATION", {}),
])

/** The agent's edit of one page of a running proposal. Without commands the page stays as it is. */
export type CalibrationProposalEditRequest = z.infer<typeof calibrationProposalEditRequestSchema>
export const calibrationProposalEditRequestSchema = aiSlideEditRequestSchema.extend({
  proposalId: uuidSchema,
  commands: z.array(agentEditCommandSchema).max(200),
})

/** The digests of the previews that the page has already. Without them an answer holds every preview in its place. */
const knownPreviews = z.array(sha256Schema).max(1000).optional()

export const vanteloCalibrationLoadRequestSchema = vanteloProjectGetRequestSchema
  .extend({ focus: calibrationFocusSchema.optional(), knownPreviews })
  .strict()

export const vanteloCalibrationCommandRequestSchema = z.strictObject({
  schemaVersion: apiVersionSchema,
  command: calibrationCommandSchema,
  knownPreviews,
})

export const vanteloCalibrationTaskRequestSchema = z.strictObject({
  schemaVersion: apiVersionSchema,
  task: calibrationTaskSchema,
})

export const vanteloCalibrationErrorResponseSchema = failureOf(
  z.strictObject({ code: calibrationErrorCodeSchema }),
).strict()

export const vanteloCalibrationWorkspaceResponseSchema = strictResponseOf(
  z.strictObject({
    workspace: deliveryCalibrationWorkspaceSchema,
    /** The new previews by their digests, for a page that named those that it has. */
    previews: z.record(sha256Schema, previewUrlSchema).optional(),
  }),
  vanteloCalibrationErrorResponseSchema,
)

export const vanteloCalibrationTaskResponseSchema = strictResponseOf(
  z.strictObject({ task: workflowSnapshotSchema }),
  vanteloCalibrationErrorResponseSchema,
)

export const calibrationChannels = {
  calibrationLoad: channel(
    "vantelo:workspace:calibration-load",
    () => vanteloCalibrationLoadRequestSchema,
    () => vanteloCalibrationWorkspaceResponseSchema,
    // CALIBRATION_NOT_READY: the deck is still being made, and nobody can polish it yet.
    ["INVALID_REQUEST", "PROJECT_NOT_FOUND", "CALIBRATION_NOT_READY", "DISK_FULL", "WORKSPACE_QUERY_FAILED"],
  ),
  calibrationExecute: channel(
    "vantelo:workspace:calibration-execute",
    () => vanteloCalibrationCommandRequestSchema,
    () => vanteloCalibrationWorkspaceResponseSchema,
    ["INVALID_REQUEST", "PROJECT_NOT_FOUND", "DISK_FULL", "WORKSPACE_COMMAND_FAILED"],
  ),
  calibrationStart: channel(
    "vantelo:workspace:calibration-start",
    () => vanteloCalibrationTaskRequestSchema,
    () => vanteloCalibrationTaskResponseSchema,
    ["INVALID_REQUEST", "PROJECT_NOT_FOUND", "DISK_FULL", "WORKFLOW_START_FAILED"],
  ),
}
