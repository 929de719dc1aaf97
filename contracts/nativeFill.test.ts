import { expect, it } from "vitest"
import {
  nativeFillArtifactSchema,
  nativeFillPlanSchema,
  nativeFillSlideLibrarySchema,
  nativeFillTransitionSchema,
  nativeFillWorkspaceSchema,
  vanteloNativeFillLoadRequestSchema,
} from "./nativeFill.ts"
import { changed, issuesOf } from "./testing/issuesOf.ts"
import { someDigest, someId, times } from "./testing/samples.ts"

const slide = (sourceSlide: number) => ({
  sourceSlide,
  pageType: "content",
  textSummary: "",
  slots: [],
  tables: [],
  charts: [],
  diagrams: [],
})
const roundtrip = (...slides: number[]) => ({
  schemaVersion: 1,
  sourceFileName: "deck.pptx",
  sourceSha256: someDigest,
  roster: slides.map((sourceSlide) => ({ sourceSlide, svgFileName: `${sourceSlide}.svg`, initialSha256: someDigest })),
})
const library = {
  schemaVersion: 1,
  slideCount: 2,
  canvas: { width: 1280, height: 720 },
  slides: [slide(2), slide(1)],
}
const chart = {
  id: "chart",
  chartType: "bar",
  categories: ["Q1"],
  series: [{ name: "", values: [1.5, null] }],
  editCapability: { supported: true, code: "ok", message: "Editable" },
}
const roster = "roundtrip.roster: round-trip roster must match slides"

it.each([
  [{}, []],
  [{ slideCount: 3 }, ["slideCount: slideCount must match slides length"]],
  [{ slides: [slide(1), slide(1)] }, ["slides: sourceSlide values must be unique"]],
  [{ roundtrip: roundtrip(2, 1) }, []],
  [{ roundtrip: roundtrip(1, 2) }, [roster]],
  [{ roundtrip: roundtrip(2, 1, 3) }, [roster]],
  [{ "slides.0.charts": [chart, { ...chart, series: [] }] }, []],
  [{ "slides.1.charts": [changed(chart, { "series.0.values.1": "2" })] }, ["slides.1.charts.0.series.0.values.1"]],
])("a library counts its slides and agrees with its round trip: %j", (changes, issues) => {
  expect(issuesOf(nativeFillSlideLibrarySchema, changed(library, changes))).toEqual(issues)
})

const planSlide = {
  sourceSlide: 1,
  purpose: "Results",
  layoutRationale: { pattern: "Two columns", whyFit: "Two regions", risk: "" },
  replacements: [],
  tableEdits: [],
  chartEdits: [],
}
const plan = { schemaVersion: 1, revision: 0, status: "draft", acceptedWarningCodes: [], slides: [planSlide] }

it.each([
  [{ slides: times(500, planSlide) }, []],
  [{ slides: times(501, planSlide) }, ["slides"]],
  [{ slides: [] }, ["slides"]],
  [{ "slides.0.chartEdits": [{ chartId: "chart", categories: [], series: [] }] }, ["slides.0.chartEdits.0.series"]],
  [
    { "slides.0.layoutRationale.whyFit": " ", "slides.0.page": 1 },
    ["slides.0.layoutRationale.whyFit", "slides.0.page"],
  ],
])("a plan has 1 to 500 slides, and its edits have content (%#)", (changes, issues) => {
  expect(issuesOf(nativeFillPlanSchema, changed(plan, changes))).toEqual(issues)
})

const fade = { effect: "fade", effectOptions: { " smooth ": true }, duration: 3600, advanceAfter: 86_400 }

it("transitions are kept, left out or described", () => {
  const passes = (value: unknown) => nativeFillTransitionSchema.safeParse(value).success
  expect(["keep", "none", fade].filter((value) => !passes(value))).toEqual([])
  expect(
    [
      "fade",
      { ...fade, duration: 0 },
      { ...fade, advanceAfter: 86_401 },
      { ...fade, effectOptions: { a: null } },
    ].filter(passes),
  ).toEqual([])
  expect(nativeFillTransitionSchema.parse(fade)).toEqual({ ...fade, effectOptions: { smooth: true } })
})

const deck = {
  id: someId,
  name: "deck.pptx",
  kind: "PPTX",
  size: 2 ** 31,
  status: "READY",
  role: "native-design-source-deck",
}
const workspace = {
  projectId: "p",
  projectRevision: 0,
  projectStatus: "IMPORTING",
  sources: [deck, { ...deck, kind: "PDF", role: "content-material" }],
  activity: { state: "ready", warningCount: 0 },
}
const oneDeck = "sources: Native fill requires at most one PPTX design source"

it.each([
  [{}, []],
  [{ sources: [] }, []],
  [{ sources: [deck, deck] }, [oneDeck]],
  [{ "sources.0.kind": "PDF" }, [oneDeck]],
  [{ "sources.0.size": 2 ** 31 + 1, "sources.0.primary": true }, ["sources.0.size", "sources.0.primary"]],
])("one PowerPoint deck at most is the design: %j", (changes, issues) => {
  expect(issuesOf(nativeFillWorkspaceSchema, changed(workspace, changes))).toEqual(issues)
})

it("the finished deck ends in .pptx, however it is written", () => {
  expect(issuesOf(nativeFillArtifactSchema, { fileName: "Plan.PPTX" })).toEqual([])
  expect(issuesOf(nativeFillArtifactSchema, { fileName: "Plan.ppt" })).toEqual(["fileName"])
})

it("requests take project ids of up to 160 characters and no unlisted field", () => {
  const request = { schemaVersion: 1, projectId: "a".repeat(160) }
  expect(issuesOf(vanteloNativeFillLoadRequestSchema, request)).toEqual([])
  expect(issuesOf(vanteloNativeFillLoadRequestSchema, { ...request, projectId: "a".repeat(161), page: 1 })).toEqual([
    "projectId",
    "page",
  ])
})
