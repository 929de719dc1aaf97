import { nonEmptyString, positiveInteger } from "@vantelo/contracts/conventions"
import * as z from "zod"

/** How the skill pack's confirmation server answers for itself. */
export type ConfirmUiHealth = z.infer<typeof healthResponseSchema>
export const healthResponseSchema = z.object({
  status: z.literal("ok"),
  service: z.literal("confirm_ui"),
  pid: positiveInteger,
  /** The folder of the project that it serves. */
  project: nonEmptyString,
  /** Whether recommendations are ready. */
  recommendations: z.boolean(),
  stage: z.union([z.literal(1), z.literal(2), z.null()]),
})
