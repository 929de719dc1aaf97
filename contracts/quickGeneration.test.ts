/*
 * Checks the limits of a request for a quick deck and of the workspace that reports its
 * generation. Cases overlay a valid sample with their changes and name the fields that must be
 * refused.
 */
import { expect, it } from "vitest"
import { quickGenerationWorkspaceSchema, vanteloQuickStartRequestSchema } from "./quickGeneration.ts"
import { changed, issuesOf } from "./testing/issuesOf.ts"

// Leaving out `pageCount` is valid. The longest prompt has 4002 characters with its outer spaces
// and fits because they are trimmed before the length is checked.
it.each([
  ["of the default length", {}, []],
  ["of the fewest pages", { pageCount: 3 }, []],
  ["of the most pages", { pageCount: 20 }, []],
  ["of too few pages", { pageCount: 2 }, ["pageCount"]],
  ["of too many pages", { pageCount: 21 }, ["pageCount"]],
  ["of half a page", { pageCount: 3.5 }, ["pageCount"]],
  ["about nothing", { prompt: " \n" }, ["prompt"]],
  ["about as much as fits", { prompt: ` ${"p".repeat(4000)} ` }, []],
  ["about too much", { prompt: "p".repeat(4001) }, ["prompt"]],
  ["in a colour", { colour: "red" }, ["colour"]],
])("a quick deck %s", (_, changes, issues) => {
  const request = { schemaVersion: 1, projectId: "p", projectRevision: 0, prompt: "Our budget" }
  expect(issuesOf(vanteloQuickStartRequestSchema, { ...request, ...changes })).toEqual(issues)
})

// Zero completed pages are fine, whereas a total, once given, must be at least 1.
it.each([
  ["before its first page", { "activity.completedPages": 0 }, []],
  ["of no pages", { "activity.totalPages": 0 }, ["activity.totalPages"]],
  ["in an unknown state", { "activity.state": "RUNNING" }, ["activity.state"]],
  [
    "that cannot stop for a reason of another area",
    { "capabilities.stop.reason": "PLAN_BLOCKED" },
    ["capabilities.stop.reason"],
  ],
])("a generation %s", (_, changes, issues) => {
  // The sample leaves out both page counts, so the first two cases add a field instead of
  // replacing one.
  const workspace = {
    projectId: "p",
    projectRevision: 0,
    projectStatus: "CREATED",
    pageCount: 0,
    canvasFormat: "ppt169",
    activity: { state: "ready", completedToolCalls: 0 },
    capabilities: { start: { available: true }, stop: { available: false, reason: "PROJECT_STATE_UNAVAILABLE" } },
  }
  expect(issuesOf(quickGenerationWorkspaceSchema, changed(workspace, changes))).toEqual(issues)
})
