/*
 * Defines the messages by which pages list, create, open, delete and leave projects. The project
 * shapes build on one another: the workspace form spreads the summary's shape, and the context
 * pairs that form with the view the user has open. Requests carry the API version, and responses
 * go through one helper that gives them the same failure half. The table at the end ties a channel
 * name to its request schema, its response schema and the error codes listed for it.
 */
import * as z from "zod"
import { channel } from "./channel.ts"
import { nonEmptyString, trimmedText } from "./conventions.ts"
import { apiVersionSchema, errorOf, failureOf, responseOf } from "./envelope.ts"
import { projectFieldsSchema } from "./project.ts"
import { projectTemplateSelectionSchema } from "./projectTemplate.ts"
import { vanteloProjectWorkspaceViewSchema } from "./workspaceView.ts"

/** What pages learn of projects, and how they ask for them. */

export type VanteloProjectSummary = z.infer<typeof vanteloProjectSummarySchema>
/**
 * Field rules come from the project's own schema through `pick`, so a limit changed there changes
 * here too. `z.object` drops keys it doesn't name, so parsing a fuller record leaves out the rest
 * instead of failing.
 */
export const vanteloProjectSummarySchema = z.object({
  ...projectFieldsSchema.pick({
    id: true,
    name: true,
    workflowType: true,
    status: true,
    pageCount: true,
    modelProvider: true,
    modelId: true,
    latestExportId: true,
    createdAt: true,
    updatedAt: true,
    archivedAt: true,
  }).shape,
  /** Whether it goes on without its user. The status can't tell: work that was interrupted has left it where it was. */
  isAtWork: z.boolean().optional(),
})

/** The project as its workspace shows it. Its folder, its session and its failure never reach a page. */
export type VanteloProjectWorkspace = z.infer<typeof vanteloProjectWorkspaceSchema>
/**
 * A field added to the summary arrives here as well through the spread. A new project field stays
 * out until it is named in one of the two picks.
 */
export const vanteloProjectWorkspaceSchema = z.object({
  ...vanteloProjectSummarySchema.shape,
  ...projectFieldsSchema.pick({
    statusRevision: true,
    canvasFormat: true,
    language: true,
    dazUrezidVersion: true,
    template: true,
  }).shape,
})

/** An opened project and the page of it that the user has before them. */
export type VanteloProjectContext = z.infer<typeof vanteloProjectContextSchema>
export const vanteloProjectContextSchema = z.object({
  project: vanteloProjectWorkspaceSchema,
  workspace: vanteloProjectWorkspaceViewSchema,
  /** Whether its user can polish the slides now. Pages ask nothing else. */
  hasFinishedSlides: z.boolean().optional(),
})

/**
 * Also serves `listRecent`, `recent` and `leaveWorkspace`, which name no project either.
 */
export const vanteloProjectListRequestSchema = z.object({ schemaVersion: apiVersionSchema })

/**
 * Shared by `get`, `open`, `removeRecent` and `delete`: a field required here would be demanded by
 * all four.
 */
export const vanteloProjectGetRequestSchema = z.object({ schemaVersion: apiVersionSchema, projectId: nonEmptyString })

export const vanteloProjectWorkspaceRequestSchema = z.object({
  schemaVersion: apiVersionSchema,
  projectId: nonEmptyString,
  workspace: vanteloProjectWorkspaceViewSchema,
})

// oxlint-disable-next-line no-control-regex -- names must hold none of these
const withoutControls = /^[^\u0000-\u001f\u007f]*$/

/** What the user chooses for a new project. */
export type VanteloProjectCreateInput = z.infer<typeof vanteloProjectCreateInputSchema>
/**
 * The pattern accepts an empty string, so the lower bound of the name rests on `trimmedText`. A
 * tab or line break between two words is refused, as is the delete character U+007F.
 */
export const vanteloProjectCreateInputSchema = z.object({
  name: trimmedText(1, 120).regex(withoutControls),
  workflowType: z.enum(["generate-pptx", "quick-generate", "fill-native-pptx", "beautify-pptx"]),
  language: trimmedText(1, 35),
  template: projectTemplateSelectionSchema.optional(),
})

/**
 * The input's fields lie beside the version, not nested under a key of their own.
 */
export const vanteloProjectCreateRequestSchema = z.object({
  schemaVersion: apiVersionSchema,
  ...vanteloProjectCreateInputSchema.shape,
})

/**
 * The union of the codes that the channels below list. A code added to a channel must be added
 * here too, or the response schema won't know it.
 */
export const vanteloProjectIpcErrorSchema = errorOf([
  "INVALID_REQUEST",
  "PROJECT_NOT_FOUND",
  "DISK_FULL",
  "PROJECT_QUERY_FAILED",
  "PROJECT_CREATE_FAILED",
])
export const vanteloProjectErrorResponseSchema = failureOf(vanteloProjectIpcErrorSchema)

/**
 * Fixes the failure half, so a response below states just its data.
 */
const answer = <Data extends z.ZodType>(data: Data) => responseOf(data, vanteloProjectErrorResponseSchema)

export const vanteloProjectListResponseSchema = answer(z.object({ projects: z.array(vanteloProjectSummarySchema) }))
export const vanteloProjectGetResponseSchema = answer(z.object({ project: vanteloProjectWorkspaceSchema }))
export const vanteloProjectContextResponseSchema = answer(vanteloProjectContextSchema)
/**
 * Null is the answer when there is no recent project. The key itself must still be present.
 */
export const vanteloRecentWorkspaceResponseSchema = answer(z.object({ recent: vanteloProjectContextSchema.nullable() }))
/**
 * Success has one value, so `cleared: false` doesn't parse: a failure has to come as an error
 * response. The two schemas below work the same way.
 */
export const vanteloLeaveWorkspaceResponseSchema = answer(z.object({ cleared: z.literal(true) }))
export const vanteloRemoveRecentProjectResponseSchema = answer(z.object({ removed: z.literal(true) }))
export const vanteloDeleteProjectResponseSchema = answer(z.object({ deleted: z.literal(true) }))

/**
 * For channels whose request names no project, hence without `PROJECT_NOT_FOUND`.
 */
const queryErrors = ["INVALID_REQUEST", "PROJECT_QUERY_FAILED"] as const
const projectErrors = ["INVALID_REQUEST", "PROJECT_NOT_FOUND", "PROJECT_QUERY_FAILED"] as const

/**
 * `list` and `listRecent` share both schemas and differ in channel name alone. `create`, `open`
 * and `setWorkspace` answer with the whole context, so a page can show the project without a
 * second request.
 */
export const VANTELO_PROJECT_IPC = {
  list: channel(
    "vantelo:project:list",
    () => vanteloProjectListRequestSchema,
    () => vanteloProjectListResponseSchema,
    queryErrors,
  ),
  listRecent: channel(
    "vantelo:project:list-recent",
    () => vanteloProjectListRequestSchema,
    () => vanteloProjectListResponseSchema,
    queryErrors,
  ),
  get: channel(
    "vantelo:project:get",
    () => vanteloProjectGetRequestSchema,
    () => vanteloProjectGetResponseSchema,
    projectErrors,
  ),
  create: channel(
    "vantelo:project:create",
    () => vanteloProjectCreateRequestSchema,
    () => vanteloProjectContextResponseSchema,
    ["INVALID_REQUEST", "DISK_FULL", "PROJECT_CREATE_FAILED"],
  ),
  open: channel(
    "vantelo:project:open",
    () => vanteloProjectGetRequestSchema,
    () => vanteloProjectContextResponseSchema,
    projectErrors,
  ),
  setWorkspace: channel(
    "vantelo:project:set-workspace",
    () => vanteloProjectWorkspaceRequestSchema,
    () => vanteloProjectContextResponseSchema,
    projectErrors,
  ),
  recent: channel(
    "vantelo:project:recent",
    () => vanteloProjectListRequestSchema,
    () => vanteloRecentWorkspaceResponseSchema,
    queryErrors,
  ),
  removeRecent: channel(
    "vantelo:project:remove-recent",
    () => vanteloProjectGetRequestSchema,
    () => vanteloRemoveRecentProjectResponseSchema,
    projectErrors,
  ),
  delete: channel(
    "vantelo:project:delete",
    () => vanteloProjectGetRequestSchema,
    () => vanteloDeleteProjectResponseSchema,
    projectErrors,
  ),
  leaveWorkspace: channel(
    "vantelo:project:leave-workspace",
    () => vanteloProjectListRequestSchema,
    () => vanteloLeaveWorkspaceResponseSchema,
    queryErrors,
  ),
} as const
