import type { ProjectSourceRecord } from "@vantelo/contracts/projectSource"
import { someTime } from "@vantelo/contracts/testing/samples"
import { expect, it } from "vitest"
import { documentSummaries } from "./documentSummaries.ts"

const sourceOf = (index: number, fields: Partial<ProjectSourceRecord> = {}): ProjectSourceRecord => ({
  id: `source-${index}`,
  projectId: "p",
  name: `${index}.pdf`,
  originalPath: `/${index}.pdf`,
  projectPath: `sources/originals/${index}.pdf`,
  kind: "PDF",
  size: 1,
  status: "READY",
  enabled: true,
  primary: false,
  closedCorpus: false,
  summary: `${"The year was long and the harbour busy. ".repeat(40)}In the end it grew by ${index} percent.`,
  createdAt: someTime,
  updatedAt: someTime,
  ...fields,
})

it("tells the end of every document, however many there are, and nothing of those that were removed", () => {
  const sources = Array.from({ length: 30 }, (_, index) => sourceOf(index))
  const removed = sourceOf(99, { enabled: false, status: "DISABLED" })
  const text = documentSummaries([...sources, removed], 12_000)
  expect(text.length).toBeLessThan(13_000)
  for (const { id } of sources) expect(text).toContain(`[PDF:${id}]`)
  for (const index of sources.keys()) expect(text).toContain(`grew by ${index} percent`)
  expect(text).not.toContain("99 percent")
})
