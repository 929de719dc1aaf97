import { expect, it } from "vitest"
import {
  nativeEditExportReceiptSchema,
  nativeEditPagePlanSchema,
  nativeEditRoundtripWorkspaceSchema,
} from "./nativeEdit.ts"
import { issuesOf } from "./testing/issuesOf.ts"
import { someDigest } from "./testing/samples.ts"

const entry = (sourceSlide: number, svgFileName = `slide-${sourceSlide}.svg`) => ({
  sourceSlide,
  svgFileName,
  initialSha256: someDigest,
})
const roster = (count: number) => Array.from({ length: count }, (_, index) => entry(index + 1))

it.each([
  ["500 slides", roster(500), []],
  ["501 slides", roster(501), ["roster"]],
  ["no slide", [], ["roster"]],
  [
    "a slide twice",
    [entry(1), entry(1)],
    ["roster: round-trip source slides must be unique", "roster: round-trip SVG files must be unique"],
  ],
  ["odd file names", [entry(1, "1.svg"), entry(2, "a-B_2..svg"), entry(3, " c.svg\n")], []],
  [
    "unsafe file names",
    [".a.svg", "a/b.svg", "a b.svg", "a.SVG", "", `${"a".repeat(201)}.svg`].map((name, index) =>
      entry(index + 1, name),
    ),
    [0, 1, 2, 3, 4, 5].map((index) => `roster.${index}.svgFileName`),
  ],
  ["a digest in capitals", [{ ...entry(1), initialSha256: someDigest.toUpperCase() }], ["roster.0.initialSha256"]],
])("a round trip with %s", (_, roster, issues) => {
  const workspace = { schemaVersion: 1, sourceFileName: "deck.pptx", sourceSha256: someDigest, roster }
  expect(issuesOf(nativeEditRoundtripWorkspaceSchema, workspace)).toEqual(issues)
})

const numbering = "pages: output pages must be contiguous and ordered"

it.each([
  [[1, 2], ["a.svg", "b.svg"], []],
  [[1, 2], ["a.svg", "a.svg"], ["pages: every output page requires a distinct SVG file"]],
  [[1, 3], ["a.svg", "b.svg"], [numbering]],
  [[2, 1], ["a.svg", "b.svg"], [numbering]],
])("a page plan numbers its pages %j and makes them from %j", (numbers, files, issues) => {
  const pages = numbers.map((outputPage, index) => ({
    outputPage,
    sourceSlide: 2,
    svgFileName: files[index],
    mode: "edited",
  }))
  expect(issuesOf(nativeEditPagePlanSchema, { schemaVersion: 1, pages })).toEqual(issues)
})

const counted = "pages: receipt page count must match outputPages"
const classified = "summary: receipt summary must classify every page"
const matched = "summary: receipt summary must match page classifications"
const threePages = ["passthrough", "patched", "patched"]

it.each([
  [threePages, 3, [1, 0, 2, 0], []],
  [threePages, 3, [2, 0, 1, 0], [matched]],
  [threePages, 3, [1, 0, 1, 0], [classified, matched]],
  [["cloned-passthrough", "rebuilt"], 3, [0, 1, 0, 1], [counted, classified]],
  [["cloned-passthrough", "rebuilt"], 3, [0, 1, 0, 2], [counted, matched]],
])("a receipt for %j of %i pages counts them as %j", (classifications, outputPages, counts, issues) => {
  const [passthrough, clonedPassthrough, patched, rebuilt] = counts
  const pages = classifications.map((classification, index) => ({
    outputPage: index + 1,
    sourceSlide: 1,
    svgFileName: `page-${index}.svg`,
    classification,
    unchangedObjectCount: 4,
    editedObjectCount: 0,
    deletedObjectCount: 0,
  }))
  const summary = { passthrough, clonedPassthrough, patched, rebuilt }
  expect(issuesOf(nativeEditExportReceiptSchema, { schemaVersion: 1, outputPages, summary, pages })).toEqual(issues)
})
