import { expect, it } from "vitest"
import { VANTELO_TEMPLATE_IPC } from "./templateChannels.ts"
import { issuesOf } from "./testing/issuesOf.ts"
import { someDigest, someTime, times } from "./testing/samples.ts"

const pick = { pickedFileToken: "t1", sourceName: "Our deck.PPTX" }
const opaque = "Picked file token must be opaque"
const notPptx = "Template source must be a PPTX filename"

it.each([
  ["createDraft", { ...pick, brief: "", logo: { pickedFileToken: "t2", sourceName: "logo.JPEG" } }, []],
  [
    "createDraft",
    { ...pick, pickedFileToken: "../t", sourceName: "deck.ppt" },
    [`pickedFileToken: ${opaque}`, `sourceName: ${notPptx}`],
  ],
  ["createDraft", { ...pick, sourceName: "C:\\deck.pptx" }, [`sourceName: ${notPptx}`]],
  [
    "createDraft",
    { ...pick, logo: { pickedFileToken: "t", sourceName: "logo.gif" } },
    ["logo.sourceName: Template logo must be a supported image filename"],
  ],
  ["detail", { templateId: "." }, ["templateId: Template ID must be safe"]],
  ["detail", { templateId: "plain", verbose: true }, ["verbose"]],
  ["pause", { draftId: "a\0b" }, ["draftId: Template ID must be safe"]],
  ["edit", { templateId: "plain", name: "Plain", summary: "", scenarioTags: times(32, "tag") }, []],
  ["edit", { templateId: "plain", name: "Plain", summary: "", scenarioTags: times(33, "tag") }, ["scenarioTags"]],
  ["deleteTemplate", { templateId: "plain" }, []],
] as const)("%s with %j has the issues %j", (key, request, issues) => {
  expect(issuesOf(VANTELO_TEMPLATE_IPC[key].request, { schemaVersion: 1, ...request })).toEqual(issues)
})

it("a template with warnings is published only on demand", () => {
  const request = { schemaVersion: 1, draftId: "d", name: " Plain " }
  expect(VANTELO_TEMPLATE_IPC.publish.request.parse(request)).toEqual({
    ...request,
    name: "Plain",
    saveWithWarnings: false,
  })
})

const system = {
  schemaVersion: 1,
  key: "library:deck:plain",
  id: "plain",
  name: "Plain",
  kind: "deck",
  summary: "",
  runtimeVersion: "6.4.0",
  source: "system",
}
const user = {
  ...system,
  source: "user",
  status: "PUBLISHED",
  contentDigest: someDigest,
  createdAt: someTime,
  updatedAt: someTime,
}
const { contentDigest: _, ...unknownContent } = user

it.each([
  ["of the system", system, []],
  ["of the user", user, []],
  ["of the user with unknown content", unknownContent, ["data.template.contentDigest"]],
  ["of the system with a status", { ...system, status: "PUBLISHED" }, ["data.template.status"]],
  [
    "with a picture of another type",
    { ...system, preview: { kind: "svg", dataUrl: "data:image/png;base64,AA==" } },
    ["data.template.preview.dataUrl"],
  ],
])("a template %s", (_, template, issues) => {
  const answer = { schemaVersion: 1, ok: true, data: { template } }
  expect(issuesOf(VANTELO_TEMPLATE_IPC.detail.response, answer)).toEqual(issues)
})

it("a catalogue lists no drafts, keywords or page types unless it has some", () => {
  const catalog = { schemaVersion: 1, runtimeVersion: "6.4.0", templates: [system], unavailableCount: 0 }
  expect(VANTELO_TEMPLATE_IPC.list.response.parse({ schemaVersion: 1, ok: true, data: { catalog } })).toMatchObject({
    data: { catalog: { templates: [{ keywords: [], pageTypes: [] }] }, drafts: [] },
  })
})
