import * as z from "zod"
import { finalConfirmPayloadSchema, stage2RecommendationsResponseSchema } from "./confirmUiDesign.ts"
import { stage1ConfirmPayloadSchema, stage1RecommendationsResponseSchema } from "./confirmUiStrategy.ts"
import { naturalNumber, nonEmptyString, timestampSchema, uuidSchema } from "./conventions.ts"

const opened = {
  id: uuidSchema,
  projectId: nonEmptyString,
  /** The project's revision when the confirmation was opened. */
  projectRevision: naturalNumber,
  createdAt: timestampSchema,
}

const stage1 = { ...opened, stage: z.literal("stage1") }
const final = { ...opened, stage: z.literal("final") }
const pending = z.literal("PENDING")
const confirmed = z.literal("CONFIRMED")

/** A question to the user about strategy or design: opened with a recommendation and confirmed exactly once. */
export type ConfirmationRecord = z.infer<typeof confirmationRecordSchema>
export const confirmationRecordSchema = z.discriminatedUnion("stage", [
  z.discriminatedUnion("status", [
    z.object({ ...stage1, status: pending, recommendation: stage1RecommendationsResponseSchema }),
    z.object({
      ...stage1,
      status: confirmed,
      recommendation: stage1RecommendationsResponseSchema,
      userResult: stage1ConfirmPayloadSchema,
      confirmedAt: timestampSchema,
    }),
  ]),
  z.discriminatedUnion("status", [
    z.object({ ...final, status: pending, recommendation: stage2RecommendationsResponseSchema }),
    z.object({
      ...final,
      status: confirmed,
      recommendation: stage2RecommendationsResponseSchema,
      userResult: finalConfirmPayloadSchema,
      confirmedAt: timestampSchema,
    }),
  ]),
])
