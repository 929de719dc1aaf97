import * as z from "zod"
import { channel } from "./channel.ts"
import { nonEmptyString, text, utcTimestampSchema } from "./conventions.ts"
import { apiVersionSchema, strictResponseOf } from "./envelope.ts"
import { vanteloWorkspaceErrorResponseSchema } from "./workspace.ts"

/**
 * The presentation runtime consists of a Python interpreter and the "daz-urezid" skill pack. These records tell pages
 * whether both are there and work.
 */

export const DAZ_UREZID_CAPABILITY_VALUES = [
  "generate-pptx",
  "generate-pptx.quick",
  "generate-pptx.beautify",
  "edit-native-pptx",
  "create-template",
] as const

/** What a version of the skill pack can do. */
export type DazUrezidCapability = z.infer<typeof dazUrezidCapabilitySchema>
export const dazUrezidCapabilitySchema = z.enum(DAZ_UREZID_CAPABILITY_VALUES)

/** A project and the version of the skill pack that it stays with. */
export type DazUrezidProjectRef = z.infer<typeof dazUrezidProjectRefSchema>
export const dazUrezidProjectRefSchema = z.object({
  id: nonEmptyString,
  projectPath: nonEmptyString,
  dazUrezidVersion: nonEmptyString,
})

export type VanteloRuntimeFailureCode = z.infer<typeof vanteloRuntimeFailureCodeSchema>
export const vanteloRuntimeFailureCodeSchema = z.enum([
  "CORRUPT_RUNTIME",
  "INSUFFICIENT_DISK_SPACE",
  "INSTALL_LOCATION_UNAVAILABLE",
  "INVALID_BUNDLED_RUNTIME",
  "UNSUPPORTED_PLATFORM",
  "UNSUPPORTED_VERSION",
  "PYTHON_DEPENDENCIES_MISSING",
  "DAZ_UREZID_CONTRACT_INVALID",
  "SELF_TEST_FAILED",
  "UNKNOWN",
])

const state = z.enum(["ready", "unavailable", "unsupported"])

export const vanteloRuntimeComponentStatusSchema = z.strictObject({
  component: z.enum(["python", "daz-urezid"]),
  state,
  version: text(1).optional(),
  failureCode: vanteloRuntimeFailureCodeSchema.optional(),
})

export type VanteloRuntimeStatus = z.infer<typeof vanteloRuntimeStatusSchema>
export const vanteloRuntimeStatusSchema = z.strictObject({
  state,
  components: z.array(vanteloRuntimeComponentStatusSchema).length(2),
  /** Whether another self-test can help. */
  canRetry: z.boolean(),
  /** The runtime came after the application had started without it. */
  restartRequired: z.boolean(),
  checkedAt: utcTimestampSchema,
})

export type VanteloRuntimeSelfTestCheck = z.infer<typeof vanteloRuntimeSelfTestCheckSchema>
export const vanteloRuntimeSelfTestCheckSchema = z.strictObject({
  check: z.enum(["bootstrap", "python", "daz-urezid-contract"]),
  state: z.enum(["passed", "failed"]),
  failureCode: vanteloRuntimeFailureCodeSchema.optional(),
})

export const vanteloRuntimeDiagnosticRequestSchema = z.strictObject({ schemaVersion: apiVersionSchema })

export const vanteloRuntimeStatusResponseSchema = strictResponseOf(
  z.strictObject({ runtime: vanteloRuntimeStatusSchema }),
  vanteloWorkspaceErrorResponseSchema,
)

/** The checks end with the first that fails. */
export const vanteloRuntimeSelfTestResponseSchema = strictResponseOf(
  z.strictObject({ runtime: vanteloRuntimeStatusSchema, checks: z.array(vanteloRuntimeSelfTestCheckSchema).min(1) }),
  vanteloWorkspaceErrorResponseSchema,
)

export const runtimeChannels = {
  /** The status last computed: it probes nothing. */
  runtimeStatus: channel(
    "vantelo:workspace:runtime-status",
    () => vanteloRuntimeDiagnosticRequestSchema,
    () => vanteloRuntimeStatusResponseSchema,
    ["INVALID_REQUEST", "RUNTIME_DIAGNOSTIC_FAILED"],
  ),
  /** May install the runtime before it probes it. */
  runtimeSelfTest: channel(
    "vantelo:workspace:runtime-self-test",
    () => vanteloRuntimeDiagnosticRequestSchema,
    () => vanteloRuntimeSelfTestResponseSchema,
    ["INVALID_REQUEST", "RUNTIME_DIAGNOSTIC_FAILED"],
  ),
}
