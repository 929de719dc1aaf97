import { randomUUID } from "node:crypto"
import type { QualityCheckResult } from "@vantelo/contracts/quality"
import { someDigest } from "@vantelo/contracts/testing/samples"
import { LocalExportPersistence } from "../../storage/exports/LocalExportPersistence.ts"
import { SqliteExportHistoryPersistence } from "../../storage/exports/SqliteExportHistoryPersistence.ts"
import { LocalQualityCheckPersistence } from "../../storage/quality/LocalQualityCheckPersistence.ts"
import { SqliteQualityCenterPersistence } from "../../storage/quality/SqliteQualityCenterPersistence.ts"
import { findProject } from "../../storage/SqliteProjectRepository.ts"
import { addSlides, stageExport } from "../../storage/testing/exampleRecords.ts"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { QualityCenterService } from "../quality/QualityCenterService.ts"
import { QuickGenerationQualityService } from "../quality/QuickGenerationQualityService.ts"
import { ExportHistoryService } from "../export/ExportHistoryService.ts"
import {
  type ExportRequest,
  type ExportServiceOptions,
  QuickGenerationExportService,
} from "../export/QuickGenerationExportService.ts"

export const passedCheck: QualityCheckResult = {
  passed: true,
  stage: "final",
  checkedPages: 3,
  errorCount: 0,
  warningCount: 0,
  reportPath: "validation/svg_quality_report.json",
  sourceDigest: someDigest,
  issues: [],
}
export const failedCheck: QualityCheckResult = {
  ...passedCheck,
  passed: false,
  errorCount: 1,
  issues: [{ severity: "error", file: "02_content.svg", message: "The text leaves the page" }],
}

/** Three generated pages, and a runtime that answers as the test wants. */
export const openGeneratedDeck = async () => {
  const storage = temporaryStorage()
  const fields = { workflowType: "quick-generate", status: "GENERATING", sessionId: "ses_1", pageCount: 3 } as const
  const { id, projectPath } = await storage.addProject(fields)
  const project = () => findProject(storage.database, id)!
  addSlides(storage.database, project())
  const runtime = { check: async () => passedCheck, digest: someDigest, exportFails: undefined as Error | undefined }
  const exporter: ExportServiceOptions["exporter"] = {
    exportPptx: async (_, { version }) => {
      if (runtime.exportFails) throw runtime.exportFails
      const { exportVersion, stagedArtifact } = stageExport(project(), version)
      const { pageCount, fileSize, warnings } = exportVersion
      return {
        stagedPptxPath: stagedArtifact.pptxPath,
        stagedReportPath: stagedArtifact.reportPath,
        pageCount,
        fileSize,
        postflightStatus: "passed",
        sourceDigest: runtime.digest,
        warnings,
      }
    },
  }
  const quality = new QuickGenerationQualityService({
    checker: { checkQuality: () => runtime.check() },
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
  return {
    storage,
    id,
    projectPath,
    project,
    runtime,
    quality,
    check,
    deliver,
    center,
    history,
    [Symbol.dispose]: close,
  }
}
