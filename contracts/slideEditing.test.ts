import { expect, it } from "vitest"
import {
  aiSlideEditAuthorizationConsumptionSchema,
  aiSlideEditRequestSchema,
  editableSlideDocumentSchema,
  slideEditorWorkspaceSchema,
  slideRevisionPath,
  slideRevisionSchema,
  svgColorSchema,
  svgEditCommandSchema,
  svgElementIdSchema,
  svgPaintSchema,
} from "./slideEditing.ts"
import { changed, issuesOf } from "./testing/issuesOf.ts"
import { otherId, someDigest, someId, somePreview, someTime, times } from "./testing/samples.ts"

it.each([
  [
    "element ids",
    svgElementIdSchema,
    ["a", "_", "a.b:c-9", "a".repeat(128)],
    ["", "9a", "a b", "a".repeat(129), "a\n"],
  ],
  ["colours", svgColorSchema, ["#12345", "#ABCdef12", "none", "currentColor"], ["#12", "#123456789", "red", "url(#a)"]],
  ["paints", svgPaintSchema, ["#fff", "none", "url(#gradient-1)"], ["url(#1)", "url(gradient)", "#fff url(#a)"]],
])("%s are told from what only looks like them", (_, schema, accepted, refused) => {
  const passes = (value: unknown) => schema.safeParse(value).success
  expect(accepted.filter((value) => !passes(value))).toEqual([])
  expect(refused.filter(passes)).toEqual([])
})

const elementId = "title"

it.each([
  [{ type: "set-text", elementId, value: "" }, []],
  [{ type: "move", elementId, dx: 100_000, dy: -100_000 }, []],
  [{ type: "move", elementId, dx: 100_001, dy: Infinity }, ["dx", "dy"]],
  [{ type: "resize", elementId, width: 0, height: 0.5 }, ["width"]],
  [{ type: "set-style", elementId, opacity: 0 }, []],
  [{ type: "set-style", elementId }, [": Style edit requires at least one property"]],
  [{ type: "set-style", elementId, fill: "url(#gradient)" }, ["fill"]],
  [{ type: "set-layer", elementId, position: "FRONT" }, ["position"]],
  [{ type: "delete", elementId, value: "" }, ["value"]],
  [{ type: "rotate", elementId }, ["type"]],
])("the edit command %j has the issues %j", (command, issues) => {
  expect(issuesOf(svgEditCommandSchema, command)).toEqual(issues)
})

const pageState = { projectId: "p", slideId: someId, projectRevision: 0, sourceDigest: someDigest }
const frame = { id: elementId, x: 0, y: 0, width: 10, height: 10 }
const text = { ...frame, kind: "text", text: "Plan", fontSize: 512 }
const document = { ...pageState, canvas: { width: 1280, height: 720 }, elements: [text] }

it.each([
  [{ elements: times(500, { ...frame, kind: "shape", fill: "url(#gradient)" }) }, []],
  [{ elements: times(501, text) }, ["elements"]],
  [{ "elements.0.fontSize": 513, "elements.0.text": "a".repeat(10_001) }, ["elements.0.text", "elements.0.fontSize"]],
  [{ elements: [{ ...frame, kind: "shape", resourceId: someId }] }, ["elements.0.resourceId"]],
  [{ "canvas.width": 0, canvasFormat: "ppt169" }, ["canvas.width", "canvasFormat"]],
])("an editable page reports what breaks its bounds (%#)", (changes, issues) => {
  expect(issuesOf(editableSlideDocumentSchema, changed(document, changes))).toEqual(issues)
})

const deletion = { type: "delete", elementId }
const aiEdit = { ...pageState, commands: [deletion], authorizationId: someId, instruction: "Shorten it" }

it.each([
  [{ commands: times(200, deletion) }, []],
  [{ commands: times(201, deletion) }, ["commands"]],
  [{ commands: [], instruction: "  " }, ["commands", "instruction"]],
  [{ authorizationId: undefined }, ["authorizationId"]],
])("an edit by the agent needs an authorization, an instruction and 1 to 200 commands (%#)", (changes, issues) => {
  expect(issuesOf(aiSlideEditRequestSchema, changed(aiEdit, changes))).toEqual(issues)
})

it("instructions may have 2000 characters beside the white space around them", () => {
  const instruction = "a".repeat(2000)
  expect(aiSlideEditRequestSchema.parse({ ...aiEdit, instruction: ` ${instruction}\n` }).instruction).toBe(instruction)
})

it("using an authorization repeats all that it binds, with the time of use in place of its end", () => {
  const authorization = { id: someId, ...pageState, sessionId: "s", instruction: "Shorten it" }
  expect(issuesOf(aiSlideEditAuthorizationConsumptionSchema, { ...authorization, consumedAt: someTime })).toEqual([])
  expect(issuesOf(aiSlideEditAuthorizationConsumptionSchema, { ...authorization, expiresAt: someTime })).toEqual([
    "consumedAt",
    "expiresAt",
  ])
})

const revision = {
  id: otherId,
  projectId: "p",
  slideId: someId,
  projectRevision: 3,
  version: 7,
  source: "AI",
  beforePath: `revisions/slides/${someId}/0007-before.svg`,
  afterPath: `revisions/slides/${someId}/0007-after.svg`,
  beforeDigest: someDigest,
  afterDigest: someDigest,
  createdAt: someTime,
}

it.each([
  [{}, []],
  [
    { version: 8 },
    ["beforePath: Before path must match revision version", "afterPath: After path must match revision version"],
  ],
  [
    { slideId: otherId, beforePath: slideRevisionPath(otherId, 7, "before") },
    ["afterPath: After path must match revision version"],
  ],
  [
    { version: 10_000, beforePath: slideRevisionPath(someId, 10_000, "before") },
    ["version", "beforePath", "afterPath: After path must match revision version"],
  ],
])("a slide revision keeps its files under its slide and version: %j", (changes, issues) => {
  expect(issuesOf(slideRevisionSchema, changed(revision, changes))).toEqual(issues)
})

const available = { available: true }
const workspace = {
  projectName: "Plan",
  document,
  slides: [
    { id: someId, pageIndex: 1, previewUrl: somePreview },
    { id: otherId, pageIndex: 2 },
  ],
  imageResources: [],
  revisions: [],
  capabilities: { save: available, restore: available, aiModify: available },
}

it.each([
  [{}, []],
  [{ "slides.0.previewUrl": undefined }, ["slides: The active Slide requires a preview"]],
  [{ "document.slideId": otherId }, ["slides: The active Slide requires a preview"]],
  [{ "slides.1.pageIndex": 3 }, ["slides: Slides must use ordered contiguous page indexes"]],
  [{ "capabilities.save": { available: false } }, ["capabilities.save.reason"]],
  [
    { "capabilities.save": { available: true, reason: "AGENT_SESSION_RUNTIME_UNAVAILABLE" } },
    ["capabilities.save.reason"],
  ],
])("the slide editor shows the active page and numbers all pages: %j", (changes, issues) => {
  expect(issuesOf(slideEditorWorkspaceSchema, changed(workspace, changes))).toEqual(issues)
})
