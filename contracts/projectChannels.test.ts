import { expect, it } from "vitest"
import { WORKFLOW_TYPE_VALUES } from "./project.ts"
import {
  VANTELO_PROJECT_IPC,
  vanteloProjectCreateInputSchema,
  vanteloProjectGetRequestSchema,
} from "./projectChannels.ts"
import { vanteloRecentWorkspaceStateSchema } from "./recentWorkspace.ts"
import { exampleBinding, exampleProject } from "./testing/exampleProject.ts"
import { issuesOf } from "./testing/issuesOf.ts"
import { isVanteloWorkspaceAvailable, VANTELO_PROJECT_WORKSPACE_VALUES } from "./workspaceView.ts"

const secrets = { projectPath: "/home/ada", sessionId: "s", failure: { task: "export-pptx" }, deletedAt: "now" }

it("answers about projects never tell a page their folder, session or failure", () => {
  const project = { ...exampleProject, ...secrets, template: exampleBinding, latestExportId: "e1" }
  const { list, open } = VANTELO_PROJECT_IPC
  expect(list.response.parse({ schemaVersion: 1, ok: true, data: { projects: [project] } })).toEqual({
    schemaVersion: 1,
    ok: true,
    data: {
      projects: [
        {
          id: exampleProject.id,
          name: "Board meeting",
          workflowType: "generate-pptx",
          status: "CREATED",
          pageCount: 0,
          latestExportId: "e1",
          createdAt: exampleProject.createdAt,
          updatedAt: exampleProject.updatedAt,
        },
      ],
    },
  })
  const opened = open.response.parse({ schemaVersion: 1, ok: true, data: { project, workspace: "calibration" } })
  expect(opened.ok && opened.data.project).toMatchObject({
    statusRevision: 0,
    language: "en",
    template: exampleBinding,
  })
  expect(JSON.stringify(opened)).not.toMatch(/projectPath|sessionId|failure|deletedAt/)
})

it("a request is served without its unlisted fields and with a trimmed project id", () => {
  expect(vanteloProjectGetRequestSchema.parse({ schemaVersion: 1, projectId: " p \n", more: 1 })).toEqual({
    schemaVersion: 1,
    projectId: "p",
  })
  expect(issuesOf(vanteloProjectGetRequestSchema, { schemaVersion: 1, projectId: " " })).toEqual(["projectId"])
})

it.each([
  ["a name with line breaks around it", { name: "\nPlan\n" }, []],
  ["a name with a tab inside", { name: "My\tplan" }, ["name"]],
  ["a name that is too long", { name: "n".repeat(121) }, ["name"]],
  ["a template to be made", { workflowType: "create-template" }, ["workflowType"]],
  ["an overlong language tag", { language: "x".repeat(36) }, ["language"]],
])("a new project with %s", (_, changes, issues) => {
  const input = { name: "Plan", workflowType: "fill-native-pptx", language: "de", ...changes }
  expect(issuesOf(vanteloProjectCreateInputSchema, input)).toEqual(issues)
})

it("each workflow has its own pages, and only generated and beautified decks are calibrated", () => {
  const pages = WORKFLOW_TYPE_VALUES.map((type) => [
    type,
    VANTELO_PROJECT_WORKSPACE_VALUES.filter((view) => isVanteloWorkspaceAvailable(type, view)),
  ])
  expect(Object.fromEntries(pages)).toEqual({
    "generate-pptx": ["standard-workflow", "calibration"],
    "quick-generate": ["quick-generate", "calibration"],
    "beautify-pptx": ["beautify", "calibration"],
    "fill-native-pptx": ["native-fill"],
    "create-template": [],
  })
})

it("the remembered workspace is read with trimmed ids, and not with a view that is no longer known", () => {
  const state = {
    schemaVersion: 1,
    activeProjectId: null,
    workspaces: { " p ": "beautify" },
    recentProjectIds: [" p "],
  }
  expect(vanteloRecentWorkspaceStateSchema.parse(state)).toEqual({
    ...state,
    workspaces: { p: "beautify" },
    recentProjectIds: ["p"],
  })
  expect(issuesOf(vanteloRecentWorkspaceStateSchema, { ...state, workspaces: { p: "editor" } })).toEqual([
    "workspaces.p",
  ])
})
