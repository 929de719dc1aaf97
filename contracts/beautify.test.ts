import { expect, it } from "vitest"
import {
  beautifyContentLockSchema,
  beautifyPlanSchema,
  beautifyValidationSchema,
  beautifyWorkspaceSchema,
  vanteloBeautifyWorkspaceResponseSchema,
} from "./beautify.ts"
import { hexColorSchema } from "./conventions.ts"
import { changed, issuesOf } from "./testing/issuesOf.ts"
import { otherId, someDigest, times } from "./testing/samples.ts"

it("colours have six hexadecimal digits in either case", () => {
  const passes = (value: unknown) => hexColorSchema.safeParse(value).success
  expect(["#1a2B3c", "#FFFFFF"].every(passes)).toBe(true)
  expect(["#FFF", "FFFFFF", "#GGGGGG", "#FFFFFF00"].some(passes)).toBe(false)
})

const slide = (slideNumber: number) => ({
  slideNumber,
  pageType: "content",
  texts: [{ id: "title", text: "" }],
  tables: [],
  charts: [{ id: "chart", categories: ["Q1", 2026], series: [{ name: null, values: [null, 1.5] }] }],
  diagrams: [],
})
const identity = { themeColors: ["#1a2B3c"], observedColors: [], observedFonts: [], observedSizesPt: [] }
const lock = {
  schemaVersion: 1,
  sourceFileName: "Plan.PPTX",
  sourceDigest: someDigest,
  contentDigest: someDigest,
  canvas: { width: 1280, height: 720, aspect: 1.78 },
  slideCount: 2,
  slides: [slide(1), slide(2)],
  identity,
}

it.each([
  [{}, []],
  [{ slideCount: 4 }, ["slides: Beautify slide roster must match slide count"]],
  [{ slides: [slide(1), slide(3)] }, ["slides.1.slideNumber: Beautify slides must remain in source order"]],
  [{ sourceFileName: "Plan.ppt" }, ["sourceFileName"]],
])("a lock holds every slide in the order of the source (%#)", (changes, issues) => {
  expect(issuesOf(beautifyContentLockSchema, changed(lock, changes))).toEqual(issues)
})

const warning = { code: "dense_content", slideNumber: 3, detail: "Much text" }
const plan = {
  schemaVersion: 1,
  revision: 0,
  status: "draft",
  contentDigest: someDigest,
  pageCount: 2,
  canvas: { width: 1280, height: 720 },
  visualStyle: "calm",
  density: "airy",
  palette: { mode: "custom", colors: ["#1a2B3c"] },
  typography: { mode: "source-theme", bodySizePx: 13.5 },
  warnings: [warning, warning],
}
const invalid = "acceptedWarningCodes: Accepted Beautify warnings are invalid"
const missing = "acceptedWarningCodes: Every Beautify warning must be accepted"

it.each([
  [{}, []],
  [{ status: "confirmed" }, [missing]],
  [{ status: "confirmed", acceptedWarningCodes: ["dense_content:3"] }, []],
  [{ acceptedWarningCodes: ["dense_content:3", "dense_content:3"] }, [invalid]],
  [{ status: "confirmed", acceptedWarningCodes: ["dense_content:4"] }, [invalid, missing]],
  [{ "typography.bodySizePx": 12, "palette.colors": times(12, "#000000") }, []],
  [
    { "typography.bodySizePx": 64.5, "palette.colors": times(13, "#000000") },
    ["palette.colors", "typography.bodySizePx"],
  ],
  [{ "canvas.aspect": 1.78 }, ["canvas.aspect"]],
])("a plan is confirmed once each of its warnings is accepted: %j", (changes, issues) => {
  expect(issuesOf(beautifyPlanSchema, changed(plan, changes))).toEqual(issues)
})

it("a plan without accepted warnings reads as one with an empty list", () => {
  expect(beautifyPlanSchema.parse(plan).acceptedWarningCodes).toEqual([])
})

const finding = (level: string) => ({ level, code: "palette_fidelity", detail: "No colour of the palette occurs" })
const validation = {
  schemaVersion: 1,
  planRevision: 0,
  sourceDigest: someDigest,
  contentDigest: someDigest,
  outputDigest: someDigest,
  outputFileName: "Plan.pptx",
  slideCount: 2,
  passed: true,
  summary: { ok: 3, warning: 1, error: 0 },
  findings: [finding("warning")],
}

it.each([
  [{}, []],
  [{ "summary.error": 1 }, ["summary: Beautify validation summary is inconsistent"]],
  [
    { findings: [finding("error")] },
    [
      "summary: Beautify validation summary is inconsistent",
      "passed: Beautify validation passed state is inconsistent",
    ],
  ],
  [{ outputFileName: "decks/Plan.pptx" }, ["outputFileName: Invalid input"]],
  [{ outputFileName: "decks\\Plan.pptx" }, ["outputFileName: Invalid input"]],
])("a validation passes exactly when nothing is wrong: %j", (changes, issues) => {
  expect(issuesOf(beautifyValidationSchema, changed(validation, changes))).toEqual(issues)
})

const { sourceFileName, contentDigest, canvas, slideCount } = lock
const blocked = { available: false, reason: "PROJECT_STATE_UNAVAILABLE" }
const workspace = {
  projectId: "p",
  projectRevision: 0,
  projectStatus: "WAITING_STRATEGY_CONFIRMATION",
  lock: { sourceFileName, contentDigest, canvas, slideCount, identity },
  activity: { state: "waiting-user", completedToolCalls: 0 },
  capabilities: {
    importSource: blocked,
    analyze: { available: false, reason: "SOURCE_REQUIRED" },
    revise: { available: true },
    confirm: { available: false, reason: "PLAN_BLOCKED" },
    start: blocked,
    stop: blocked,
  },
}

it.each([
  [{}, []],
  [{ "lock.slides": lock.slides }, ["lock.slides"]],
  [{ "capabilities.start": { available: false, reason: "PLAN_BLOCKED" } }, ["capabilities.start.reason"]],
  [{ source: { id: otherId, name: "Plan.pptx", size: 1, status: "LOST" } }, ["source.status"]],
])("pages see the lock without its slides and why an action is closed (%#)", (changes, issues) => {
  const answer = { schemaVersion: 1, ok: true, data: { beautify: changed(workspace, changes) } }
  expect(issuesOf(beautifyWorkspaceSchema, answer.data.beautify)).toEqual(issues)
  expect(vanteloBeautifyWorkspaceResponseSchema.safeParse(answer).success).toBe(issues.length === 0)
})
