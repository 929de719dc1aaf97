import { expect, it } from "vitest"
import { generatedSlideSchema } from "./generatedSlide.ts"
import { standardOutlineItemsSchema, standardOutlineSchema } from "./outline.ts"
import { exampleOutline } from "./testing/exampleOutline.ts"
import { changed, issuesOf } from "./testing/issuesOf.ts"

const eight = exampleOutline(8)
const stored = { projectId: "p", projectRevision: 4, updatedAt: "2026-03-01T09:00:00Z" }

it.each([
  ["of eight numbered pages", eight, []],
  ["of too few pages", exampleOutline(7), [""]],
  ["of too many pages", exampleOutline(41), [""]],
  ["with a number that stands twice", changed(eight, { "2.pageNumber": 2 }), ["2.pageNumber: NUMBER"]],
  [
    "with a number left out",
    eight.map((page, index) => ({ ...page, pageNumber: index && index + 2 })),
    ["0.pageNumber", ...eight.map((_, index) => `${index}.pageNumber: NUMBER`)],
  ],
  [
    "with one id twice, and out of place",
    changed(eight, { "7.id": eight[0]?.id, "7.pageNumber": 9 }),
    ["7.pageNumber: NUMBER", "7.id: ID"],
  ],
  ["too short and numbered wrongly", changed(exampleOutline(7), { "6.pageNumber": 1 }), ["", "6.pageNumber: NUMBER"]],
  ["with a blank title and an empty purpose", changed(eight, { "0.title": " ", "1.purpose": "" }), ["0.title"]],
])("an outline %s", (_, pages, issues) => {
  const worded = (number: string, id: string) =>
    issues.map((issue) => issue.replace("NUMBER", number).replace("ID", id))
  expect(issuesOf(standardOutlineItemsSchema, pages)).toEqual(
    worded("Outline page numbers must be contiguous", "Outline page IDs must be unique"),
  )
  expect(
    issuesOf(
      standardOutlineSchema,
      pages.map((page) => ({ ...page, ...stored })),
    ),
  ).toEqual(worded("Outline pages must be consecutive", "Outline IDs must be unique"))
})

it.each([
  ["P120 of a long deck", { pageKey: "P120", svgSourcePath: "svg_output/120_ending.svg" }, []],
  ["a key of one digit", { pageKey: "P3" }, ["pageKey"]],
  ["a role in capitals", { svgSourcePath: "svg_output/03_Content.svg" }, ["svgSourcePath"]],
  ["a file elsewhere", { svgSourcePath: "../svg_output/03_content.svg" }, ["svgSourcePath"]],
  ["a page that is not generated", { status: "PENDING" }, ["status"]],
])("a slide: %s", (_, changes, issues) => {
  const slide = {
    id: "0190a6e2-7c1b-7def-8abc-0123456789ab",
    projectId: "p",
    pageKey: "P03",
    pageIndex: 3,
    pageType: "content",
    status: "GENERATED",
    svgSourcePath: "svg_output/03_content.svg",
    createdAt: "2026-03-01T09:00:00Z",
    updatedAt: "2026-03-01T09:00:00Z",
  }
  expect(issuesOf(generatedSlideSchema, changed(slide, changes))).toEqual(issues)
})
