/*
 * Checks the stored source record, the narrower item that pages receive, and how a file name is
 * turned into a kind. One valid record serves as the base, and each case changes a single field
 * and names the paths that must be reported.
 */
import { expect, it } from "vitest"
import { projectSourceRecordSchema, sourceKindFor, standardSourceItemSchema } from "./projectSource.ts"
import { changed, issuesOf } from "./testing/issuesOf.ts"

const at = "2026-03-01T09:00:00.000Z"

/**
 * The size is exactly the limit, 2147483648 bytes, so the unchanged case also proves that the
 * bound is inclusive.
 */
const source = {
  id: "0190a6e2-7c1b-7def-8abc-0123456789ab",
  projectId: "p",
  name: "Report.pdf",
  originalPath: "/home/ada/Report.pdf",
  projectPath: "sources/originals/Report.pdf",
  kind: "PDF",
  size: 2 ** 31,
  status: "READY",
  enabled: true,
  primary: true,
  closedCorpus: false,
  summary: "Figures",
  conversionPath: "analysis/sources/0190a6e2-7c1b-7def-8abc-0123456789ab.md",
  createdAt: at,
  updatedAt: at,
}

it.each([
  ["as it was analysed", {}, []],
  ["of more than 2 GiB", { size: 2 ** 31 + 1 }, ["size"]],
  ["in a folder of its own", { projectPath: "sources/originals/a/Report.pdf" }, ["projectPath"]],
  ["without a file name", { projectPath: "sources/originals/" }, ["projectPath"]],
  ["with a conversion named in capitals", { conversionPath: "analysis/sources/AB.md" }, ["conversionPath"]],
  ["with a conversion to something else", { conversionPath: "analysis/sources/ab.html" }, ["conversionPath"]],
  ["with a field of its own", { mood: 1 }, ["mood"]],
])("a source %s", (_, changes, issues) => {
  expect(issuesOf(projectSourceRecordSchema, changed(source, changes))).toEqual(issues)
})

// `pick` keeps the strictness of the record, so a path is reported as an unknown key, not silently
// dropped.
it("pages learn no path of a source", () => {
  expect(
    issuesOf(standardSourceItemSchema, {
      id: source.id,
      name: "a",
      kind: "PDF",
      size: 1,
      status: "READY",
      primary: true,
      projectPath: "p",
    }),
  ).toEqual(["projectPath"])
})

// "backup.docx.gz" is judged by "gz" alone, "pdf" has no dot, and "trailing." has nothing after
// its dot.
it("the kind of a source is told by what follows the last dot of its name", () => {
  const names = [
    "Report.PDF",
    "data.xlsm",
    "a.b.markdown",
    "photo.JPEG",
    "scan.tiff",
    "backup.docx.gz",
    "pdf",
    "trailing.",
  ]
  expect(names.map(sourceKindFor)).toEqual([
    "PDF",
    "XLSX",
    "MARKDOWN",
    "IMAGE",
    "UNKNOWN",
    "UNKNOWN",
    "UNKNOWN",
    "UNKNOWN",
  ])
})
