import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { CalibrationExportSnapshot } from "../../storage/exports/calibrationLinks.ts"

/** What the export of some decks needs besides. */

/** Proves that a calibrated version may be delivered. */
export interface CalibrationExport {
  readonly prepareCalibrationExport: (
    projectId: string,
    calibrationVersionId: string,
  ) => Promise<CalibrationExportSnapshot>
}

/** Compares a beautified deck with the one that the user brought. */
export interface BeautifyValidation {
  readonly validate: (output: {
    readonly project: ProjectSnapshot
    readonly outputRelativePath: string
    readonly outputFileName: string
    readonly signal: AbortSignal
  }) => Promise<unknown>
}
