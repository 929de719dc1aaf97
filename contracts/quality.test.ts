/*
 * Checks the rules that tie a quality result, a stored run, its issues and the project's snapshot
 * together. Valid samples build on one another, from run to issue to snapshot, and the cases
 * change a few fields and list the issues expected, in the order of the schema's rules. An
 * expected entry that starts with a colon belongs to a rule without a path, and a bare path to a
 * field that fails by itself.
 */
import { expect, it } from "vitest"
import type { ProjectStatus } from "./project.ts"
import {
  isQualityRunCurrent,
  type QualityRun,
  qualityCenterIssueSchema,
  qualityCenterSnapshotSchema,
  qualityCheckResultSchema,
  qualityRunSchema,
} from "./quality.ts"
import { changed, issuesOf } from "./testing/issuesOf.ts"
import { otherId, someDigest, someId, someTime } from "./testing/samples.ts"

const report = { reportPath: "validation/svg_quality_report.json", sourceDigest: someDigest }
const result = { passed: true, stage: "final", checkedPages: 3, errorCount: 0, warningCount: 0, ...report, issues: [] }
const found = (severity: string) => ({ severity, message: "Text is too small" })

// Two "info" issues leave both counts at 0. With `errorCount` 1 and no issues, two rules fail at
// once: a passing result must have no errors, and the 0 errors found differ from 1.
it.each([
  [{}, []],
  [{ issues: [found("info"), found("info")] }, []],
  [{ reportPath: undefined }, [": Passing quality results require a complete error-free report"]],
  [
    { errorCount: 1 },
    [
      ": Passing quality results require a complete error-free report",
      "errorCount: errorCount must match error issues",
    ],
  ],
  [
    { passed: false, warningCount: 1, issues: [found("warning")] },
    ["errorCount: Failed quality results require an error"],
  ],
  [{ issues: [found("warning")] }, ["warningCount: warningCount must match warning issues"]],
  [{ issues: [{ ...found("info"), file: "svg/1.svg" }], reportPath: "report.json" }, ["reportPath", "issues.0.file"]],
])("the result of a check agrees with its issues: %j", (changes, issues) => {
  expect(issuesOf(qualityCheckResultSchema, changed(result, changes))).toEqual(issues)
})

const run: QualityRun = {
  id: someId,
  projectId: "p",
  projectRevision: 5,
  status: "PASSED",
  checkedPages: 3,
  errorCount: 0,
  warningCount: 1,
  reportPath: "validation/svg_quality_report.json",
  sourceDigest: someDigest,
  createdAt: someTime,
}
const clean = ": Passing quality runs require an error-free bound report"
const bound = ": Quality report path and source digest must be stored together"

// Without path and digest a passing run breaks one rule, since the two still agree in being
// absent. Dropping the digest alone breaks both. A failed run may lack the report altogether, but
// not half of it.
it.each([
  [{}, []],
  [{ reportPath: undefined, sourceDigest: undefined }, [clean]],
  [{ sourceDigest: undefined }, [clean, bound]],
  [{ status: "FAILED" }, ["errorCount: Failed quality runs require an error"]],
  [{ status: "FAILED", errorCount: 1, reportPath: undefined, sourceDigest: undefined }, []],
  [{ status: "FAILED", errorCount: 1, sourceDigest: undefined }, [bound]],
])("a run is stored with its whole report: %j", (changes, issues) => {
  expect(issuesOf(qualityRunSchema, changed(run, changes))).toEqual(issues)
})

// At the run's own revision neither outcome nor project status matters, so the failed run counts
// even in GENERATING. At revision 7 the run must have passed and the status must be one that
// follows the check. At revision 4 the run is newer than the project, and 5 < 4 is false.
it.each<[QualityRun["status"], number, ProjectStatus, boolean]>([
  ["PASSED", 7, "COMPLETED", true],
  ["PASSED", 7, "GENERATING", false],
  ["FAILED", 7, "COMPLETED", false],
  ["FAILED", 5, "GENERATING", true],
  ["PASSED", 4, "COMPLETED", false],
])("a run at revision 5 that %s speaks for revision %i in %s: %s", (status, revision, projectStatus, current) => {
  expect(isQualityRunCurrent({ ...run, status }, revision, projectStatus)).toBe(current)
})

const issue = {
  id: otherId,
  runId: someId,
  projectId: "p",
  severity: "warning",
  message: "Text is too small",
  resolution: "IGNORED",
  createdAt: someTime,
  updatedAt: someTime,
}
const location = { slideId: someId, pageIndex: 1, pageKey: "P01" }

// Slide id, page index and page key must be all present or all absent. "P1" fails because a page
// key needs at least two digits, and "1.SVG" because the extension is matched in lower case.
it.each([
  [{}, []],
  [location, []],
  [{ ...location, pageKey: undefined }, [": Quality issue slide location must be complete"]],
  [{ ...location, pageKey: "P1" }, ["pageKey"]],
  [{ severity: "error" }, ["resolution: Only quality warnings can be ignored"]],
  [{ severity: "info" }, ["resolution: Only quality warnings can be ignored"]],
  [{ file: "1.SVG" }, ["file"]],
])("an issue has a whole location or none, and only warnings are ignored: %j", (changes, issues) => {
  expect(issuesOf(qualityCenterIssueSchema, changed(issue, changes))).toEqual(issues)
})

/**
 * The run is of revision 5 and the project at 7, yet it is current because it passed and the
 * project is exporting. The one ignored warning makes up its `warningCount` of 1.
 */
const snapshot = {
  projectId: "p",
  projectRevision: 7,
  projectStatus: "EXPORTING",
  run,
  issues: [issue],
  isCurrent: true,
}

// Another `projectId` fails twice, once against the run and once against the issues. Without a run
// the other rules are skipped, so just one message comes back.
it.each([
  [{}, []],
  [{ run: undefined, issues: [], isCurrent: false }, []],
  [{ run: undefined, issues: [] }, [": An empty quality center cannot contain current issues"]],
  [{ projectId: "q" }, ["run: Quality Run belongs to another Project", "issues: Quality issues belong to another Run"]],
  [{ projectStatus: "GENERATING" }, ["isCurrent: Quality Run currency is inconsistent"]],
  [{ "issues.0.runId": otherId }, ["issues: Quality issues belong to another Run"]],
  [{ issues: [] }, ["issues: Quality issue counts are inconsistent"]],
])("the quality centre shows the issues of one run, ignored ones too: %j", (changes, issues) => {
  expect(issuesOf(qualityCenterSnapshotSchema, changed(snapshot, changes))).toEqual(issues)
})
