import * as z from "zod"
import { channel } from "./channel.ts"
import { identifierSchema, naturalNumber } from "./conventions.ts"
import { deckRefusals } from "./deckRefusals.ts"
import { apiVersionSchema, failureOf, strictResponseOf } from "./envelope.ts"

/** Native fill and beautify both show a plan that the user revises and confirms: their channels ask and fail alike. */

export const planProjectRequestSchema = z.strictObject({ schemaVersion: apiVersionSchema, projectId: identifierSchema })

/** A command quotes the project's status revision that the user saw. */
export const planCommandRequestSchema = planProjectRequestSchema.extend({ projectRevision: naturalNumber })

/** Only the revision of the plan that the user has seen can be confirmed. */
export const planConfirmRequestSchema = planCommandRequestSchema.extend({ planRevision: naturalNumber })

export const planErrorCodeSchema = z.enum([
  ...deckRefusals,
  "INVALID_REQUEST",
  "PROJECT_NOT_FOUND",
  /** The project or its plan has changed since the page read it. */
  "STALE_REVISION",
  /** A finding of the plan, of its source or of the output forbids the step. */
  "PLAN_BLOCKED",
  "RUNTIME_UNAVAILABLE",
  "DISK_FULL",
  "WORK_STOPPED",
  "WORKSPACE_QUERY_FAILED",
  "WORKSPACE_COMMAND_FAILED",
])

export const planErrorResponseSchema = failureOf(z.strictObject({ code: planErrorCodeSchema })).strict()

const planningStopResponseSchema = strictResponseOf(z.strictObject({}), planErrorResponseSchema)

/** Whoever waits for the agent's plan, in any workflow, may stop it. What waited for it answers "WORK_STOPPED". */
export const planningChannels = {
  planningStop: channel(
    "vantelo:workspace:planning-stop",
    () => planProjectRequestSchema,
    () => planningStopResponseSchema,
    ["INVALID_REQUEST", "PROJECT_NOT_FOUND", "WORKSPACE_COMMAND_FAILED"],
  ),
}
