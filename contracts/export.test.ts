import { expect, it } from "vitest"
import {
  exportArtifactResultSchema,
  exportHistorySnapshotSchema,
  exportVersionPaths,
  exportVersionSchema,
  exportVersionSummarySchema,
  vanteloExportTaskSchema,
} from "./export.ts"
import { changed, issuesOf } from "./testing/issuesOf.ts"
import { otherId, someDigest, someId, someTime } from "./testing/samples.ts"

const artifact = {
  stagedPptxPath: ".workflow-staging/export-v007-0a-1b.pptx",
  stagedReportPath: ".workflow-staging/export-v007-0a-1b.report.json",
  pageCount: 3,
  fileSize: 1000,
  postflightStatus: "passed",
  sourceDigest: someDigest,
  warnings: [],
}

it.each([
  [{}, []],
  [{ warnings: ["Font replaced"] }, ["warnings: Passing exports cannot contain warnings"]],
  [{ postflightStatus: "passed-with-warnings" }, ["warnings: Warning exports require warning details"]],
  [{ stagedPptxPath: ".workflow-staging/../v007-0a.pptx", fileSize: 0 }, ["stagedPptxPath", "fileSize"]],
])("a staged export has warnings exactly when it says so: %j", (changes, issues) => {
  expect(issuesOf(exportArtifactResultSchema, changed(artifact, changes))).toEqual(issues)
})

const version = {
  id: someId,
  projectId: "p",
  version: 7,
  pptxPath: "exports/v007.pptx",
  reportPath: "validation/v007.report.json",
  pageCount: 3,
  fileSize: 1000,
  status: "SUCCEEDED",
  warnings: [],
  sourceDigest: someDigest,
  dazUrezidVersion: "6.4.0",
  createdAt: someTime,
}

it.each([
  [{}, []],
  [{ version: 1234, ...exportVersionPaths(1234) }, []],
  [{ version: 8 }, ["version: Export paths must match the version"]],
  [{ reportPath: "validation/v008.report.json" }, ["version: Export paths must match the version"]],
  [{ pptxPath: "exports/v07.pptx" }, ["pptxPath", "version: Export paths must match the version"]],
])("a version names its files by its number: %j", (changes, issues) => {
  expect(issuesOf(exportVersionSchema, changed(version, changes))).toEqual(issues)
})

const links = { calibrationVersionId: someId, evidenceId: someId, qualityRunId: someId, confirmationId: someId }
const summary = {
  id: someId,
  version: 1,
  pageCount: 3,
  fileSize: 1000,
  qualityStatus: "PASSED",
  warningCount: 0,
  sourceDigest: someDigest,
  dazUrezidVersion: "6.4.0",
  isLatest: true,
  legacySnapshot: true,
  createdAt: someTime,
}
const status = "qualityStatus: Quality status must match warnings"
const complete = "legacySnapshot: Export Snapshot links must be complete"

it.each([
  [{}, []],
  [{ qualityStatus: "PASSED_WITH_WARNINGS" }, [status]],
  [{ warningCount: 2 }, [status]],
  [{ legacySnapshot: false, ...links }, []],
  [{ legacySnapshot: false, ...links, evidenceId: undefined }, [complete]],
  [{ evidenceId: someId }, [complete]],
])("the history tells of each version whether it had warnings and what it rests on: %j", (changes, issues) => {
  expect(issuesOf(exportVersionSummarySchema, changed(summary, changes))).toEqual(issues)
})

const latest = "latestExportId: Latest export must match exactly one version"

it.each([
  [undefined, [], []],
  [someId, [], ["latestExportId: Empty history cannot have a latest export"]],
  [someId, [3, 2, 1], []],
  [otherId, [3, 2, 1], [latest]],
  [undefined, [1], [latest]],
  [
    someId,
    [2, 3, 3],
    ["versions.1: Export history must be newest first", "versions.2: Export history must be newest first"],
  ],
])("a history with the latest export %s lists the versions %j", (latestExportId, numbers, issues) => {
  const versions = numbers.map((version, index) => ({ ...summary, version, isLatest: index === 0 }))
  expect(issuesOf(exportHistorySnapshotSchema, { projectId: "p", latestExportId, versions })).toEqual(issues)
})

it("a history has only one latest version", () => {
  const versions = [2, 1].map((version) => ({ ...summary, version }))
  expect(issuesOf(exportHistorySnapshotSchema, { projectId: "p", latestExportId: someId, versions })).toEqual([latest])
})

const task = {
  taskId: someId,
  projectId: "p",
  projectRevision: 1,
  status: "RUNNING",
  phase: "GENERATING",
  progress: { completedSteps: 0, totalSteps: 3 },
  canCancel: true,
  startedAt: someTime,
  updatedAt: someTime,
}
const finished = { phase: "FINISHED", canCancel: false }
const saved = { status: "SAVED", destinationPath: "/home/ada/plan.pptx" }
const mismatch = "phase: Export task phase does not match status"
const cancellation = "canCancel: Export task cancellation state is invalid"

it.each([
  [{}, []],
  [{ phase: "FINISHED" }, [mismatch]],
  [{ status: "FAILED", canCancel: false }, [mismatch, "failure: Failed export task requires failure"]],
  [{ status: "CANCELLING" }, [cancellation]],
  [{ phase: "DELIVERING" }, [cancellation]],
  [{ status: "SAVED", ...finished, delivery: saved }, []],
  [
    { status: "SAVED", ...finished, delivery: { status: "CANCELLED" } },
    ["delivery: Saved export task requires delivery"],
  ],
  [{ status: "CANCELLED", ...finished }, ["delivery: Cancelled export task requires delivery"]],
  [{ status: "FAILED", ...finished, failure: { code: "WORKSPACE_COMMAND_FAILED" } }, []],
  [
    { "progress.completedSteps": 4, "progress.totalSteps": 2, startedAt: "2026-01-31T09:30:00+02:00" },
    ["progress.completedSteps", "progress.totalSteps", "startedAt"],
  ],
  [
    { projectId: "a".repeat(129), delivery: { status: "SAVED", destinationPath: "  " } },
    ["projectId", "delivery.destinationPath"],
  ],
])("a task's status, phase and outcome agree: %j", (changes, issues) => {
  expect(issuesOf(vanteloExportTaskSchema, changed(task, changes))).toEqual(issues)
})
