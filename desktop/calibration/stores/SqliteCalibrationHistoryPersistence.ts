import type { CalibrationEvidence, DeliveryConfirmation, WarningAcceptance } from "@vantelo/contracts/calibration"
import type { ProductDatabase } from "../../storage/ProductDatabase.ts"
import { readTogether } from "../../storage/transaction.ts"
import { listProposals, type StoredProposal } from "./CalibrationProposal.ts"
import { type CalibrationVersion, listVersions } from "./CalibrationVersion.ts"
import { acceptanceTable, confirmationTable, evidenceTable } from "./CheckEvidence.ts"
import { requireFilled } from "./recordRules.ts"

/** All that ever happened to a deck in calibration, each list from the oldest record on. */
export interface CalibrationHistory {
  readonly versions: readonly CalibrationVersion[]
  readonly proposals: readonly StoredProposal[]
  readonly evidence: readonly CalibrationEvidence[]
  readonly warningAcceptances: readonly WarningAcceptance[]
  readonly confirmations: readonly DeliveryConfirmation[]
}

export class SqliteCalibrationHistoryPersistence {
  readonly #database: ProductDatabase

  constructor(database: ProductDatabase) {
    this.#database = database
  }

  async load(projectId: string): Promise<CalibrationHistory> {
    requireFilled({ "Project ID": projectId })
    const rowsOf = (table: string, time: string) =>
      this.#database.prepare(`SELECT * FROM ${table} WHERE project_id = ? ORDER BY ${time}`).all(projectId)
    return readTogether(this.#database, () => ({
      versions: listVersions(this.#database, projectId),
      proposals: listProposals(this.#database, projectId),
      evidence: rowsOf("check_evidence", "checked_at").map(evidenceTable.fromRow),
      warningAcceptances: rowsOf("warning_acceptances", "accepted_at").map(acceptanceTable.fromRow),
      confirmations: rowsOf("delivery_confirmations", "confirmed_at").map(confirmationTable.fromRow),
    }))
  }
}
