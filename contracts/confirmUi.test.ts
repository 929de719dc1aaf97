import { expect, it } from "vitest"
import {
  confirmUiConfirmPayloadSchema,
  confirmUiRecommendationsResponseSchema,
  strategistResultSchema,
} from "./confirmUi.ts"
import { confirmationRecordSchema } from "./confirmation.ts"
import {
  finalPayload,
  stage1Payload,
  stage1Recommendations,
  stage2Recommendations,
} from "./testing/confirmUiDocuments.ts"
import { issuesOf } from "./testing/issuesOf.ts"
import { someId, someTime } from "./testing/samples.ts"

it("documents are read by the stage that they name", () => {
  expect(confirmUiRecommendationsResponseSchema.parse(stage1Recommendations)).toEqual(stage1Recommendations)
  expect(confirmUiRecommendationsResponseSchema.parse(stage2Recommendations)).toEqual(stage2Recommendations)
  expect(confirmUiConfirmPayloadSchema.parse(stage1Payload)).toEqual(stage1Payload)
  expect(issuesOf(confirmUiConfirmPayloadSchema, { ...finalPayload, mode: "custom" })).toEqual([
    "mode_behavior: mode_behavior is required for a custom selection",
  ])
  expect(issuesOf(confirmUiConfirmPayloadSchema, { ...finalPayload, stage: "stage2" })).toEqual(["stage"])
})

const confirmed = { status: "confirmed", confirmed_at: "just now" }

it.each([
  [
    "a strategy without its templates",
    { ...stage1Payload, ...confirmed, status: "stage1-confirmed", primary_language: "en" },
    [],
  ],
  [
    "a strategy without a language",
    { ...stage1Payload, ...confirmed, status: "stage1-confirmed" },
    ["primary_language"],
  ],
  ["a design", { ...finalPayload, ...confirmed }, []],
  [
    "a design that breaks its rules",
    { ...finalPayload, ...confirmed, visual_style: "custom" },
    ["visual_style_behavior: visual_style_behavior is required for a custom selection"],
  ],
  ["a design with the status of a strategy", { ...finalPayload, ...confirmed, status: "stage1-confirmed" }, ["status"]],
])("the result of a confirmation: %s", (_, result, issues) => {
  expect(issuesOf(strategistResultSchema, result)).toEqual(issues)
  if (issues.length === 0) expect(strategistResultSchema.parse(result)).not.toHaveProperty("template_selection")
})

const opened = { id: someId, projectId: "p", projectRevision: 3, createdAt: someTime }
const answered = { status: "CONFIRMED", confirmedAt: someTime }
const strategy = { ...opened, stage: "stage1", status: "PENDING", recommendation: stage1Recommendations }
const design = { ...opened, stage: "final", status: "PENDING", recommendation: stage2Recommendations }

it.each([
  ["an open strategy", strategy, []],
  ["a confirmed strategy", { ...strategy, ...answered, userResult: stage1Payload }, []],
  ["a strategy confirmed at no time", { ...strategy, status: "CONFIRMED", userResult: stage1Payload }, ["confirmedAt"]],
  ["an open design", design, []],
  ["a confirmed design", { ...design, ...answered, userResult: finalPayload }, []],
  [
    "a design confirmed by a strategy",
    { ...design, ...answered, userResult: { ...finalPayload, stage: "stage1" } },
    ["userResult.stage"],
  ],
  ["a design without a status", { ...design, status: "DONE" }, ["status"]],
])("a confirmation record: %s", (_, record, issues) => {
  expect(issuesOf(confirmationRecordSchema, record)).toEqual(issues)
})

it("an open confirmation is read without a result", () => {
  expect(confirmationRecordSchema.parse({ ...strategy, userResult: stage1Payload, confirmedAt: someTime })).toEqual(
    strategy,
  )
})
