import { expect, it } from "vitest"
import { confirmStandardStageRequestSchema, standardWorkflowWorkspaceSchema } from "./standardWorkflow.ts"
import {
  finalPayload,
  stage1Payload,
  stage1Recommendations,
  stage2Recommendations,
} from "./testing/confirmUiDocuments.ts"
import { exampleOutline } from "./testing/exampleOutline.ts"
import { changed, issuesOf } from "./testing/issuesOf.ts"
import { someId, times } from "./testing/samples.ts"

const challenge = "c".repeat(32)
const open = { confirmationId: someId, projectRevision: 3, challenge }

const candidate = { key: "user:1:deck", label: "Ours", source: "explicit", kind: "deck", bundle: "user:1" }
const strategy = {
  stage: "stage1",
  ...open,
  recommendation: {
    ...stage1Recommendations,
    template_options: {
      default_mode: "templates",
      library: { brand: [], style: [], layout: [], deck: [] },
      explicit: [candidate],
      preselected_keys: ["user:1:deck"],
    },
  },
  draft: stage1Payload,
}
const design = { stage: "final", ...open, recommendation: stage2Recommendations, draft: finalPayload }
const source = { id: someId, name: "Report.pdf", kind: "PDF", size: 1, status: "READY", primary: true }

const workspace = {
  projectId: "p",
  projectName: "Board meeting",
  projectRevision: 3,
  sources: [source],
  outline: [],
  confirmation: { stage: "completed", projectRevision: 3 },
  capabilities: {
    importSources: { available: true },
    retrySource: { available: false, reason: "PROJECT_STATE_UNAVAILABLE" },
  },
}

const misnumbered = changed(exampleOutline(8), { "2.pageNumber": 2 })

it.each([
  ["after the confirmations", {}, []],
  ["with an outline", { outline: exampleOutline(8) }, []],
  ["with an outline that is too short", { outline: exampleOutline(7) }, ["outline"]],
  [
    "with an outline out of order",
    { outline: misnumbered },
    ["outline.2.pageNumber: Outline page numbers must be contiguous"],
  ],
  ["with too many sources", { sources: times(501, source) }, ["sources"]],
  ["with a source's path", { "sources.0.projectPath": "sources/originals/Report.pdf" }, ["sources.0.projectPath"]],
  ["at the strategy", { confirmation: strategy }, []],
  [
    "at the strategy, telling where a template lies",
    {
      confirmation: changed(strategy, { "recommendation.template_options.explicit.0.workspace_root": "/templates/1" }),
    },
    ["confirmation.recommendation.template_options.explicit.0.workspace_root"],
  ],
  [
    "at the strategy, with a digest of its options",
    { confirmation: changed(strategy, { "recommendation.template_options.options_sha256": "" }) },
    ["confirmation.recommendation.template_options.options_sha256"],
  ],
  ["at the design", { confirmation: design }, []],
  [
    "at the design, with a draft that breaks its rules",
    { confirmation: changed(design, { "draft.mode": "custom" }) },
    ["confirmation.draft.mode_behavior: mode_behavior is required for a custom selection"],
  ],
  [
    "in preparation, waiting for the agent",
    { confirmation: { stage: "preparing", projectRevision: 3, reason: "AGENT_ANALYSIS_RUNTIME_UNAVAILABLE" } },
    [],
  ],
  [
    "in preparation, waiting for the parser",
    { confirmation: { stage: "preparing", projectRevision: 3, reason: "SOURCE_PARSER_RUNTIME_UNAVAILABLE" } },
    ["confirmation.reason"],
  ],
  [
    "unavailable for no reason",
    { confirmation: { stage: "unavailable", projectRevision: 3 } },
    ["confirmation.reason"],
  ],
  ["completed for a reason", { "confirmation.reason": "DONE" }, ["confirmation.reason"]],
  [
    "with a possible action and a reason",
    { "capabilities.importSources.reason": "PROJECT_STATE_UNAVAILABLE" },
    ["capabilities.importSources.reason"],
  ],
])("the standard workspace %s", (_, changes, issues) => {
  expect(issuesOf(standardWorkflowWorkspaceSchema, changed(workspace, changes))).toEqual(issues)
})

it("a recommended strategy reaches the page without keys that it doesn't know", () => {
  const read = standardWorkflowWorkspaceSchema.parse({
    ...workspace,
    confirmation: changed(strategy, { "recommendation.mood": 1 }),
  })
  expect(read.confirmation).toEqual(strategy)
})

it.each([
  ["of the strategy", {}, []],
  ["of the design", { payload: finalPayload }, []],
  ["of an unknown stage", { "payload.stage": "stage2" }, ["payload.stage"]],
  ["with a challenge that is too short", { challenge: "c".repeat(31) }, ["challenge"]],
  ["with the longest challenge", { challenge: "c".repeat(512) }, []],
  ["with too much white space around its challenge", { challenge: ` ${"c".repeat(512)}` }, ["challenge"]],
])("a confirmation %s", (_, changes, issues) => {
  const request = { projectId: "p", ...open, payload: stage1Payload }
  expect(issuesOf(confirmStandardStageRequestSchema, changed(request, changes))).toEqual(issues)
})
