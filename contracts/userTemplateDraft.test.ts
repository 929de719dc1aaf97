import { expect, it } from "vitest"
import { changed, issuesOf } from "./testing/issuesOf.ts"
import { someId, someTime } from "./testing/samples.ts"
import { userTemplateDraftSchema } from "./userTemplateDraft.ts"

const activity = { phase: "GENERATING_STRUCTURE", stageStartedAt: someTime, lastActivityAt: someTime }

it.each([
  ["at work", { activity }, []],
  ["at work on counted pages", { activity: { ...activity, completedPages: 4, totalPages: 4 } }, []],
  [
    "at work on pages without an end",
    { activity: { ...activity, completedPages: 3 } },
    ["activity: completedPages and totalPages must be provided together"],
  ],
  [
    "at work on pages without a start",
    { activity: { ...activity, totalPages: 3 } },
    ["activity: completedPages and totalPages must be provided together"],
  ],
  [
    "at work beyond its last page",
    { activity: { ...activity, completedPages: 5, totalPages: 4 } },
    ["activity: completedPages cannot exceed totalPages"],
  ],
  [
    "at work on too many pages",
    { activity: { ...activity, completedPages: 21, totalPages: 20 } },
    ["activity.completedPages", "activity: completedPages cannot exceed totalPages"],
  ],
  ["paused", { status: "PAUSED", pausedFrom: "GENERATING" }, []],
  ["paused from nowhere", { status: "PAUSED" }, ["pausedFrom: pausedFrom is required while paused"]],
  ["paused from its end", { status: "PAUSED", pausedFrom: "FAILED" }, ["pausedFrom"]],
  ["paused while it works", { pausedFrom: "GENERATING" }, ["pausedFrom: pausedFrom is only valid while paused"]],
  [
    "with unsafe ids",
    { id: "..", templateId: "a/b" },
    ["id: Template Draft ID must be safe", "templateId: Template ID must be safe"],
  ],
])("a template draft %s", (_, changes, issues) => {
  const draft = {
    schemaVersion: 1,
    id: someId,
    operation: "create",
    status: "GENERATING",
    runtimeVersion: "6.4.0",
    warnings: [],
    createdAt: someTime,
    updatedAt: someTime,
  }
  expect(issuesOf(userTemplateDraftSchema, changed(draft, changes))).toEqual(issues)
})
