import * as z from "zod"
import { text, utcTimestampSchema } from "./conventions.ts"

/** The local diagnostic log takes only short codes and ids, so that nothing which the user wrote can slip into it. */

export const telemetryToken = /^[A-Za-z0-9_.:-]{1,64}$/
export const telemetryWorkflow = /^[a-z0-9-]{1,64}$/
export const telemetryErrorCode = /^[A-Z0-9_]{1,64}$/
export const telemetryIdentifier = /^[0-9a-f-]{1,64}$/i

export const TELEMETRY_PLATFORMS = ["win32", "darwin", "linux", "unknown"] as const
export const TELEMETRY_RESULTS = ["success", "failure", "cancelled"] as const

export type TelemetryEvent = z.infer<typeof telemetryEventSchema>
export const telemetryEventSchema = z.strictObject({
  occurredAt: utcTimestampSchema,
  appVersion: text(1, 64),
  platform: z.enum(TELEMETRY_PLATFORMS),
  arch: text(1, 16),
  installationId: z.string().regex(telemetryIdentifier).optional(),
  projectId: z.string().regex(telemetryIdentifier).optional(),
  workflow: z.string().regex(telemetryWorkflow).optional(),
  stage: z.string().regex(telemetryToken).optional(),
  /** What happened, such as "workflow.step.completed". */
  operation: z.string().regex(telemetryToken),
  durationMs: z.number().min(0).optional(),
  result: z.enum(TELEMETRY_RESULTS),
  errorCode: z.string().regex(telemetryErrorCode).optional(),
  /** Whether the failure may pass by itself. */
  recoverable: z.boolean().optional(),
})
