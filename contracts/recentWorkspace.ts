import * as z from "zod"
import { nonEmptyString } from "./conventions.ts"
import { apiVersionSchema } from "./envelope.ts"
import { vanteloProjectWorkspaceViewSchema } from "./workspaceView.ts"

/** The most projects that the list of recent ones shows. */
export const VANTELO_RECENT_PROJECT_LIMIT = 5

/** What the main process remembers between runs, to open the last project in its last view. */
export type VanteloRecentWorkspaceState = z.infer<typeof vanteloRecentWorkspaceStateSchema>
export const vanteloRecentWorkspaceStateSchema = z.object({
  schemaVersion: apiVersionSchema,
  /** Null while the user is outside every project. */
  activeProjectId: nonEmptyString.nullable(),
  /** The last view of each project, by its id. */
  workspaces: z.record(nonEmptyString, vanteloProjectWorkspaceViewSchema),
  /** Most recently opened first. */
  recentProjectIds: z.array(nonEmptyString).optional(),
  dismissedRecentProjectIds: z.array(nonEmptyString).optional(),
})
