import { randomUUID } from "node:crypto"
import { mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import type { ExportArtifactResult } from "@vantelo/contracts/export"
import type { QualityCheckResult } from "@vantelo/contracts/quality"
import { someDigest } from "@vantelo/contracts/testing/samples"
import { expect, it } from "vitest"
import { LocalExportPersistence } from "../../storage/exports/LocalExportPersistence.ts"
import { SqliteExportHistoryPersistence } from "../../storage/exports/SqliteExportHistoryPersistence.ts"
import { LocalProjectRecoveryPersistence } from "../../storage/LocalProjectRecoveryPersistence.ts"
import { LocalQualityCheckPersistence } from "../../storage/quality/LocalQualityCheckPersistence.ts"
import { SqliteQualityCenterPersistence } from "../../storage/quality/SqliteQualityCenterPersistence.ts"
import { findProject, listProjects } from "../../storage/SqliteProjectRepository.ts"
import { addSlides } from "../../storage/testing/exampleRecords.ts"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { recoverInterruptedProjects } from "../project/recoverInterruptedProjects.ts"
import { QualityCenterService } from "../quality/QualityCenterService.ts"
import { type DeckChecker, QuickGenerationQualityService } from "../quality/QuickGenerationQualityService.ts"
import { ExportHistoryService } from "./ExportHistoryService.ts"
import { type DeckExporter, type ExportRequest, QuickGenerationExportService } from "./QuickGenerationExportService.ts"

const passed: QualityCheckResult = {
  passed: true,
  stage: "final",
  checkedPages: 3,
  errorCount: 0,
  warningCount: 0,
  reportPath: "validation/svg_quality_report.json",
  sourceDigest: someDigest,
  issues: [],
}
const failed: QualityCheckResult = {
  ...passed,
  passed: false,
  errorCount: 1,
  issues: [{ severity: "error", file: "02_content.svg", message: "The text leaves the page" }],
}

/** Three generated pages, and a runtime that answers as the test wants. */
const open = async () => {
  const storage = temporaryStorage()
  const fields = { workflowType: "quick-generate", status: "GENERATING", sessionId: "ses_1", pageCount: 3 } as const
  const { id, projectPath } = await storage.addProject(fields)
  const project = () => findProject(storage.database, id)!
  addSlides(storage.database, project())
  const runtime = { check: async () => passed, digest: someDigest, exportFails: undefined as Error | undefined }
  const checker: DeckChecker = { checkQuality: () => runtime.check() }
  const exporter: DeckExporter = {
    exportPptx: async (_, { version }): Promise<ExportArtifactResult> => {
      if (runtime.exportFails) throw runtime.exportFails
      const name = `.workflow-staging/export-v${String(version).padStart(3, "0")}-${randomUUID()}`
      mkdirSync(join(projectPath, ".workflow-staging"), { recursive: true })
      writeFileSync(join(projectPath, `${name}.pptx`), "deck")
      writeFileSync(join(projectPath, `${name}.report.json`), "{}")
      const paths = { stagedPptxPath: `${name}.pptx`, stagedReportPath: `${name}.report.json` }
      return {
        ...paths,
        pageCount: 3,
        fileSize: 4,
        postflightStatus: "passed",
        sourceDigest: runtime.digest,
        warnings: [],
      }
    },
  }
  const quality = new QuickGenerationQualityService({
    checker,
    persistence: new LocalQualityCheckPersistence(storage.database),
    id: randomUUID,
  })
  const exports = new QuickGenerationExportService({
    exporter,
    persistence: new LocalExportPersistence(storage.database),
    id: randomUUID,
  })
  const check = () => quality.run({ project: project(), sessionId: "ses_1" })
  const deliver = (request: Partial<ExportRequest> = {}) =>
    exports.run({ project: project(), sessionId: "ses_1", ...request })
  const center = new QualityCenterService({
    persistence: new SqliteQualityCenterPersistence(storage.database),
    id: randomUUID,
  })
  const history = new ExportHistoryService(new SqliteExportHistoryPersistence(storage.database))
  const close = () => storage[Symbol.dispose]()
  return { storage, id, projectPath, project, runtime, check, deliver, center, history, [Symbol.dispose]: close }
}

it("a checked deck is delivered once, and made anew when its file is gone", async () => {
  using deck = await open()
  await expect(deck.deliver()).rejects.toThrow("PPTX export requires status READY_FOR_REVIEW")
  await deck.check()
  const first = await deck.deliver()
  expect(deck.project()).toMatchObject({ status: "COMPLETED", latestExportId: first.exportVersion.id })
  expect(readdirSync(join(deck.projectPath, "exports"))).toEqual(["v001.pptx"])

  // Only the state is as it was before the delivery.
  const reopen = () => deck.storage.database.exec("UPDATE projects SET status = 'READY_FOR_REVIEW'")
  reopen()
  expect(await deck.deliver()).toMatchObject({ reused: true, exportVersion: { version: 1 } })
  reopen()
  rmSync(join(deck.projectPath, "exports/v001.pptx"))
  expect((await deck.deliver()).exportVersion.version).toBe(2)
  const { versions } = await deck.history.load(deck.id)
  expect(versions.map(({ version, isLatest }) => [version, isLatest])).toEqual([
    [2, true],
    [1, false],
  ])
})

it("an issue names its page, and a deck with errors can be looked through", async () => {
  using deck = await open()
  deck.runtime.check = async () => failed
  await deck.check()
  const { isCurrent, run, issues } = await deck.center.load(deck.id)
  expect({ isCurrent, status: run?.status, pages: issues.map(({ pageKey }) => pageKey) }).toEqual({
    isCurrent: true,
    status: "FAILED",
    pages: ["P02"],
  })
})

it("a check that breaks down can be repeated", async () => {
  using deck = await open()
  deck.runtime.check = () => Promise.reject(new Error("Python is gone"))
  await expect(deck.check()).rejects.toThrow("Python is gone")
  expect(deck.project().status).toBe("GENERATING")
})

it.each([
  ["fails without a word", new Error(""), "PPTX export failed"],
  ["fails with a reason", new Error("no room"), "no room"],
])("an export that %s is a failure with a message", async (_, error, message) => {
  using deck = await open()
  await deck.check()
  deck.runtime.exportFails = error
  await expect(deck.deliver()).rejects.toBe(error)
  expect(deck.project()).toMatchObject({ status: "FAILED", failure: { message, recoveryState: "EXPORTING" } })
})

it("pages that changed after their check are not delivered, and a refused copy leaves no version", async () => {
  using deck = await open()
  await deck.check()
  const refuse = () => Promise.reject(new Error("The user's disk is full"))
  const abort = new AbortController()
  const stop = async () => {
    abort.abort()
    await refuse()
  }
  await expect(deck.deliver({ beforeCommit: stop, signal: abort.signal })).rejects.toThrow()
  expect(deck.project().status).toBe("READY_FOR_REVIEW")
  expect(readdirSync(join(deck.projectPath, ".workflow-staging"))).toEqual([])
  deck.runtime.digest = "f".repeat(64)
  await expect(deck.deliver()).rejects.toThrow("does not match the current Quality Run")
  expect((await deck.history.load(deck.id)).versions).toEqual([])
})

it.each([
  ["QUALITY_CHECKING", "GENERATING"],
  ["EXPORTING", "READY_FOR_REVIEW"],
  ["PAUSED", "PAUSED"],
])("a project whose process died in %s goes on from %s", async (status, expected) => {
  using deck = await open()
  deck.storage.database.exec(`UPDATE projects SET status = '${status}'`)
  await recoverInterruptedProjects({
    listProjects: async () => listProjects(deck.storage.database),
    persistence: new LocalProjectRecoveryPersistence(deck.storage.database),
    id: randomUUID,
  })
  expect(deck.project().status).toBe(expected)
})
