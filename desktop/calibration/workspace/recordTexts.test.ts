import type { CalibrationQualityIssue } from "@vantelo/contracts/calibration"
import { expect, it } from "vitest"
import { buildCalibrationQueue } from "./buildCalibrationQueue.ts"
import { calibrationIssueSummaryKey } from "./calibrationIssues.ts"
import type { CalibrationHistory } from "../stores/SqliteCalibrationHistoryPersistence.ts"
import { projectCalibrationTimeline } from "./projectCalibrationTimeline.ts"
import { en } from "../../../renderer/localisation/en.ts"

const messages = [
  "viewBox mismatch",
  "radialGradient: effective focus",
  "<line> has zero intrinsic height",
  "ungrouped top-level",
  "data-pptx-pattern",
  "data-pptx-bounds",
  "top-level visible <g> has no id",
  "missing root data-pptx-page-role",
]
const scopes = [
  "converter-canonical-form",
  "contrast",
  "svg-structure",
  "manifest",
  "text-bounds",
  "text-overlap",
  undefined,
]

const issue = (severity: "error" | "warning", message?: string, scope?: string) =>
  ({
    id: "issue",
    severity,
    summaryKey: calibrationIssueSummaryKey(scope, severity, message),
  }) as CalibrationQualityIssue

const event = { id: "event", calibrationVersionId: "version" }
const events = {
  versions: ["BASELINE", "CHECKPOINT", "RESTORE"].map((source) => ({ ...event, source, createdAt: "" })),
  proposals: ["ACCEPTED", "REJECTED", "CANCELLED", "CONFLICTED"].map((status) => {
    return { ...event, baseVersionId: "version", status, createdAt: "", updatedAt: "later" }
  }),
  evidence: [{ ...event, category: "FINAL_QUALITY", checkedAt: "" }],
  warningAcceptances: [{ ...event, acceptedAt: "" }],
  confirmations: [{ ...event, confirmedAt: "" }],
} as unknown as CalibrationHistory

it("has words for whatever the application tells of a deck", () => {
  const issues = [
    ...messages.map((message) => issue("error", message)),
    ...scopes.flatMap((scope) => [issue("error", "", scope), issue("warning", "", scope)]),
  ]
  const queue = [issues, []].flatMap((found) =>
    [true, false].flatMap((ready) => buildCalibrationQueue(found, undefined, ready)),
  )
  const timeline = projectCalibrationTimeline(events, [{ ...event, createdAt: "" }])
  const keys = [
    ...queue.flatMap(({ title, recommendedAction }) => [title, recommendedAction]),
    ...timeline.map(({ summary }) => summary),
  ]
  expect(keys.filter((key) => !Object.hasOwn(en, key))).toEqual([])
})
