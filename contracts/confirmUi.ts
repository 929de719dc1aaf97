import * as z from "zod"
import {
  finalConfirmPayloadBaseSchema,
  finalConfirmPayloadSchema,
  stage2RecommendationsResponseSchema,
  validateFinalPayload,
} from "./confirmUiDesign.ts"
import {
  communicationFields,
  stage1ConfirmPayloadSchema,
  stage1RecommendationsResponseSchema,
} from "./confirmUiStrategy.ts"
import { nonEmptyString } from "./conventions.ts"

/** What travels between us and the confirmation UI, whichever stage it is at. */

/** The answer of `GET /api/recommendations`. */
export type ConfirmUiRecommendations = z.infer<typeof confirmUiRecommendationsResponseSchema>
export const confirmUiRecommendationsResponseSchema = z.discriminatedUnion("stage", [
  stage1RecommendationsResponseSchema,
  stage2RecommendationsResponseSchema,
])

/** The body of `POST /api/confirm`. */
export type ConfirmUiConfirmPayload = z.infer<typeof confirmUiConfirmPayloadSchema>
export const confirmUiConfirmPayloadSchema = z.discriminatedUnion("stage", [
  stage1ConfirmPayloadSchema,
  finalConfirmPayloadSchema,
])

export const confirmUiOkResponseSchema = z.object({ status: z.literal("ok") })

/** The body of every answer without a success status. */
export const confirmUiErrorResponseSchema = z.object({ error: nonEmptyString })

/** What the UI leaves in `confirm_ui/result.json` after each confirmation. */
export type StrategistResult = z.infer<typeof strategistResultSchema>
export const strategistResultSchema = z.discriminatedUnion("stage", [
  z.object({
    stage: z.literal("stage1"),
    ...communicationFields,
    primary_language: nonEmptyString,
    status: z.literal("stage1-confirmed"),
    confirmed_at: nonEmptyString,
  }),
  finalConfirmPayloadBaseSchema
    .extend({ status: z.literal("confirmed"), confirmed_at: nonEmptyString })
    .superRefine(validateFinalPayload),
])
