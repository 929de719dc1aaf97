import { expect, it } from "vitest"
import { createProjectInputSchema, projectEventSchema, projectSnapshotSchema } from "./project.ts"
import { projectTemplateSelectionSchema } from "./projectTemplate.ts"
import { exampleBinding, exampleProject } from "./testing/exampleProject.ts"
import { changed, issuesOf } from "./testing/issuesOf.ts"

const at = "2026-03-01T10:00:00Z"
const digest = "ab".repeat(32)

const failure = {
  failedState: "EXPORTING",
  task: "export-pptx",
  command: "daz-urezid.svg-to-pptx",
  exitCode: null,
  message: "The export ended early",
  recoveryState: "EXPORTING",
  occurredAt: at,
}

it.each([
  ["as it is created", {}, []],
  ["failed, with details", { status: "FAILED", failure }, []],
  ["failed, without details", { status: "FAILED" }, ["failure: FAILED projects require failure details"]],
  [
    "failed, with an exit code that is not told",
    { status: "FAILED", failure: changed(failure, { exitCode: undefined }) },
    ["failure.exitCode"],
  ],
  ["archived at no time", { status: "ARCHIVED" }, ["archivedAt: ARCHIVED projects require archivedAt"]],
  ["archived at an unreadable time", { status: "ARCHIVED", archivedAt: "" }, ["archivedAt"]],
  ["made from a template", { template: exampleBinding }, []],
  [
    "of a workflow without templates and another runtime than its template",
    { template: exampleBinding, workflowType: "beautify-pptx", dazUrezidVersion: "7.0.0" },
    [
      "template: Templates require a generation workflow",
      "template.runtimeVersion: Template runtime must match Project runtime",
    ],
  ],
  [
    "made from a template in a folder above",
    { template: changed(exampleBinding, { id: ".." }) },
    ["template.id: Template ID must be a safe directory name"],
  ],
  [
    "made from a template in another folder",
    { template: changed(exampleBinding, { id: "a\\b" }) },
    ["template.id: Template ID must be a safe directory name"],
  ],
  [
    "made from a system template with a digest",
    { template: changed(exampleBinding, { contentDigest: digest }) },
    ["template.contentDigest"],
  ],
  [
    "made from a user template without a digest",
    { template: changed(exampleBinding, { source: "user" }) },
    ["template.contentDigest"],
  ],
  [
    "with a nameless name, a negative revision and no archive time",
    { name: " ", statusRevision: -1, status: "ARCHIVED" },
    ["name", "statusRevision", "archivedAt: ARCHIVED projects require archivedAt"],
  ],
])("a project %s", (_, changes, issues) => {
  expect(issuesOf(projectSnapshotSchema, changed(exampleProject, changes))).toEqual(issues)
})

it("a project written by a newer version is read without its new fields", () => {
  expect(projectSnapshotSchema.parse({ ...exampleProject, mood: "sunny" })).toEqual(exampleProject)
})

it("the input of project creation takes its fields from the record, but not its rules", () => {
  const input = createProjectInputSchema.parse({
    ...exampleProject,
    workflowType: "beautify-pptx",
    template: exampleBinding,
  })
  expect(Object.keys(input)).toEqual([
    "id",
    "name",
    "workflowType",
    "projectPath",
    "canvasFormat",
    "language",
    "dazUrezidVersion",
    "template",
  ])
})

it.each([
  ["a system template by default", {}, []],
  ["a system template", { source: "system" }, []],
  ["a user template", { source: "user", contentDigest: digest.toUpperCase() }, []],
  ["a user template of unknown content", { source: "user" }, ["contentDigest"]],
  ["a system template with a digest", { source: "system", contentDigest: digest }, ["contentDigest"]],
])("a new project may start from %s", (_, selection, issues) => {
  expect(
    issuesOf(projectTemplateSelectionSchema, { key: "library:deck:plain", runtimeVersion: "6.4.0", ...selection }),
  ).toEqual(issues)
})

it("an entry of a project's history refuses unknown fields, and its payload is a map", () => {
  const event = {
    id: crypto.randomUUID(),
    projectId: "p",
    eventType: "source.imported",
    payload: { anything: [1] },
    createdAt: at,
  }
  expect(issuesOf(projectEventSchema, event)).toEqual([])
  expect(issuesOf(projectEventSchema, { ...event, payload: [], stages: 3 })).toEqual(["payload", "stages"])
})
