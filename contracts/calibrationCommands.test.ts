import { expect, it } from "vitest"
import {
  calibrationCommandSchema,
  calibrationElementChangeSchema,
  calibrationProposalEditRequestSchema,
  calibrationTaskSchema,
  vanteloCalibrationLoadRequestSchema,
  vanteloCalibrationWorkspaceResponseSchema,
} from "./calibrationCommands.ts"
import { exampleCalibration } from "./testing/exampleCalibration.ts"
import { issuesOf } from "./testing/issuesOf.ts"
import { someDigest, someId, times } from "./testing/samples.ts"

const elementId = "title"

it.each([
  [{ kind: "TEXT", elementId, value: "" }, []],
  [{ kind: "MOVE", elementId, dx: 100_000.5, dy: 0 }, ["dx"]],
  [{ kind: "COLOR", elementId }, [": Color change requires fill or stroke"]],
  [{ kind: "COLOR", elementId, stroke: "none" }, []],
  [{ kind: "LAYER", elementId, position: "front" }, ["position"]],
])("the element change %j has the issues %j", (change, issues) => {
  expect(issuesOf(calibrationElementChangeSchema, change)).toEqual(issues)
})

const base = { projectId: "p", calibrationVersionId: someId }
const accepted = { type: "ACCEPT_WARNING", ...base, evidenceId: someId, issueId: "issue" }

it.each([
  [{ type: "SET_FOCUS", projectId: "p", focus: { panel: "OVERVIEW" } }, []],
  [{ type: "SET_FOCUS", ...base, focus: { panel: "OVERVIEW" } }, ["calibrationVersionId"]],
  [{ type: "UNDO_DRAFT", projectId: "a".repeat(161), pageId: someId }, ["projectId", "calibrationVersionId"]],
  [
    { type: "APPLY_ELEMENT_CHANGE", ...base, pageId: someId, change: { kind: "COLOR", elementId } },
    ["change: Color change requires fill or stroke"],
  ],
  [{ type: "SHRINK_PROPOSAL", ...base, proposalId: someId, pageIds: [] }, ["pageIds"]],
  [{ type: "SHRINK_PROPOSAL", ...base, proposalId: someId, pageIds: times(40, someId) }, []],
  [{ ...accepted, reason: "OTHER" }, ["note: Other warning reasons require a note"]],
  [{ ...accepted, reason: "OTHER", note: "Printed on grey paper" }, []],
])("a command carries the fields of its type (%#)", (command, issues) => {
  expect(issuesOf(calibrationCommandSchema, command)).toEqual(issues)
})

const instruction = "Shorten the titles"
const page = { kind: "PAGE", pageId: someId }

it.each([
  [{ type: "REQUEST_LOCAL_CALIBRATION", instruction, scope: page }, []],
  [
    { type: "REQUEST_LOCAL_CALIBRATION", instruction, scope: { kind: "DECK" } },
    ["scope: Local calibration requires an element or page scope"],
  ],
  [{ type: "REQUEST_DECK_CALIBRATION", instruction, scope: { kind: "DECK" } }, []],
  [
    { type: "REQUEST_DECK_CALIBRATION", instruction: " ", scope: page },
    ["instruction", "scope: Deck calibration requires selected pages or deck scope"],
  ],
  [{ type: "RUN_QUALITY_CHECK", scope: { kind: "FINAL" } }, []],
  [{ type: "RUN_QUALITY_CHECK", scope: { kind: "AFFECTED_PAGES", pageIds: [someId] } }, []],
  [{ type: "RUN_QUALITY_CHECK", scope: { kind: "DECK" } }, ["scope.kind"]],
])("a task works on the scope of its type: %j", (task, issues) => {
  expect(issuesOf(calibrationTaskSchema, { ...base, ...task })).toEqual(issues)
})

it("the agent's edit of a proposal names that proposal", () => {
  const edit = {
    projectId: "p",
    slideId: someId,
    projectRevision: 0,
    sourceDigest: someDigest,
    commands: [{ type: "delete", elementId }],
    authorizationId: someId,
    instruction,
  }
  expect(issuesOf(calibrationProposalEditRequestSchema, edit)).toEqual(["proposalId"])
  expect(issuesOf(calibrationProposalEditRequestSchema, { ...edit, proposalId: someId })).toEqual([])
})

it("loading takes project ids of any length, but no unlisted field and no other version", () => {
  const request = { schemaVersion: 1, projectId: "a".repeat(500), focus: { panel: "HISTORY" } }
  expect(issuesOf(vanteloCalibrationLoadRequestSchema, request)).toEqual([])
  expect(issuesOf(vanteloCalibrationLoadRequestSchema, { ...request, schemaVersion: 2, page: 1 })).toEqual([
    "schemaVersion",
    "page",
  ])
})

const success = { schemaVersion: 1, ok: true, data: { workspace: exampleCalibration(1) } }

it.each([
  [success, []],
  [{ ...success, error: { code: "EVIDENCE_STALE" } }, ["error"]],
  [{ ...success, data: { ...success.data, task: null } }, ["data.task"]],
  [{ schemaVersion: 1, ok: false, error: { code: "EVIDENCE_STALE" } }, []],
  [{ schemaVersion: 1, ok: false, error: { code: "PROJECT_BUSY", message: "" } }, ["error.code", "error.message"]],
])("an answer is a success or a failure and nothing besides (%#)", (answer, issues) => {
  expect(issuesOf(vanteloCalibrationWorkspaceResponseSchema, answer)).toEqual(issues)
})
