import { expect, it } from "vitest"
import {
  calibrationDraftSchema,
  calibrationEvidenceSchema,
  calibrationFocusSchema,
  calibrationScopeSchema,
  deliveryCalibrationWorkspaceSchema,
  warningAcceptanceSchema,
} from "./calibration.ts"
import { exampleCalibration } from "./testing/exampleCalibration.ts"
import { changed, issuesOf } from "./testing/issuesOf.ts"
import { someDigest, someId, someTime, times } from "./testing/samples.ts"

it.each([
  [{ kind: "DECK" }, []],
  [{ kind: "DECK", pageIds: [someId] }, ["pageIds"]],
  [{ kind: "ELEMENT", pageId: someId }, ["elementId"]],
  [{ kind: "SELECTED_PAGES", pageIds: [] }, ["pageIds"]],
  [{ kind: "SELECTED_PAGES", pageIds: times(40, someId) }, []],
  [{ kind: "SELECTED_PAGES", pageIds: times(41, someId) }, ["pageIds"]],
])("a scope names exactly the pages of its kind (%#)", (scope, issues) => {
  expect(issuesOf(calibrationScopeSchema, scope)).toEqual(issues)
})

it.each([
  [{ panel: "PAGE", elementId: "title" }, ["elementId: Element focus requires a page"]],
  [{ panel: "PAGE", elementId: "title", pageId: someId }, []],
])("an element is in focus only with its page: %j", (focus, issues) => {
  expect(issuesOf(calibrationFocusSchema, focus)).toEqual(issues)
})

it.each([
  [{ status: "CLEAN", canUndo: true }, []],
  [{ status: "CLEAN", baseDigest: someDigest }, [": Clean drafts cannot reference page content"]],
  [{ status: "UNSAFE", pageId: someId }, ["errorCode: Unsafe drafts require an error code"]],
  [{ status: "UNSAFE", errorCode: "DRAFT_SAVE_FAILED" }, []],
])("a draft tells why it is unsafe, and a clean one has no content: %j", (draft, issues) => {
  expect(issuesOf(calibrationDraftSchema, { canUndo: false, canRedo: false, ...draft })).toEqual(issues)
})

const evidence = {
  id: someId,
  calibrationVersionId: someId,
  scope: { kind: "DECK" },
  category: "LOCAL_CHECK",
  result: "PASSED",
  errorCount: 0,
  warningCount: 0,
  current: true,
  checkedAt: someTime,
}

it.each([
  [{}, []],
  [{ category: "FINAL_QUALITY" }, ["qualityRunId: Only final evidence requires a Quality Run"]],
  [{ qualityRunId: someId }, ["qualityRunId: Only final evidence requires a Quality Run"]],
  [{ warningCount: 1 }, [": Passed evidence cannot contain issues"]],
  [{ result: "PASSED_WITH_WARNINGS" }, [": Warning evidence requires warnings and no errors"]],
  [
    { result: "PASSED_WITH_WARNINGS", warningCount: 1, errorCount: 1 },
    [": Warning evidence requires warnings and no errors"],
  ],
  [{ result: "FAILED", warningCount: 3 }, [": Failed evidence requires an error"]],
  [{ result: "FAILED", errorCount: 1 }, []],
])("the result of a check agrees with what it found: %j", (changes, issues) => {
  expect(issuesOf(calibrationEvidenceSchema, changed(evidence, changes))).toEqual(issues)
})

const acceptance = {
  id: someId,
  calibrationVersionId: someId,
  evidenceId: someId,
  issueId: "issue",
  ruleId: "contrast",
  reason: "OTHER",
  current: true,
  acceptedAt: someTime,
}

it.each([
  [{}, ["note: Other warning reasons require a note"]],
  [{ note: "  " }, ["note"]],
  [{ note: "Printed on grey paper" }, []],
  [{ reason: "CONTENT_REVIEWED" }, []],
])("accepting a warning for another reason needs a note: %j", (changes, issues) => {
  expect(issuesOf(warningAcceptanceSchema, changed(acceptance, changes))).toEqual(issues)
})

const image = { id: someId, name: "chart.png" }
const step = { key: "page", state: "PENDING" }

it.each([
  [{}, []],
  [{ pages: exampleCalibration(201).pages }, ["pages"]],
  [{ "editing.imageResources": times(500, image), "activity.steps": times(42, step) }, []],
  [
    { "editing.imageResources": times(501, image), "activity.steps": times(43, step), "activity.total": 0 },
    ["editing.imageResources", "activity.total", "activity.steps"],
  ],
  [{ "issues.0.severity": "WARNING", confirmation: null }, ["issues.0.severity", "confirmation"]],
  [{ "pages.1.capabilities.restore": { available: false } }, ["pages.1.capabilities.restore.reason"]],
  [
    { "capabilities.export": { available: true, reason: "NO_HISTORY" }, "readiness.blockers": ["NO_HISTORY"] },
    ["readiness.blockers.0", "capabilities.export.reason"],
  ],
])("a workspace names each place that breaks a bound (%#)", (changes, issues) => {
  expect(issuesOf(deliveryCalibrationWorkspaceSchema, changed(exampleCalibration(40), changes))).toEqual(issues)
})
