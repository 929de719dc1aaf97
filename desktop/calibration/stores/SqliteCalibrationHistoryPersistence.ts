/*
 * Reads a project's whole calibration history and keeps the latest answer in memory. Each `load`
 * first runs the `stamp` query, which sums up the records in one row, and reads the tables only if
 * that row or the project differs from last time. Even then, versions and evidence already held
 * are handed on for reuse. Both steps share one `readTogether`, so the history kept under a key is
 * the one that the key describes.
 */
import type { CalibrationEvidence, DeliveryConfirmation, WarningAcceptance } from "@vantelo/contracts/calibration"
import type { ProductDatabase, Row } from "../../storage/ProductDatabase.ts"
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

/** Changes whenever one of the records does. */
const stamp = `SELECT
  (SELECT max(sequence) FROM calibration_versions WHERE project_id = ?1) AS versions,
  (SELECT group_concat(status || updated_at) FROM calibration_proposals WHERE project_id = ?1) AS proposals,
  (SELECT count(*) || ' ' || sum(current) FROM check_evidence WHERE project_id = ?1) AS evidence,
  (SELECT count(*) || ' ' || sum(current) FROM warning_acceptances WHERE project_id = ?1) AS acceptances,
  (SELECT count(*) || ' ' || sum(current) FROM delivery_confirmations WHERE project_id = ?1) AS confirmations`

/** A deck that was edited for long has thousands of records, and every answer needs them. */
export class SqliteCalibrationHistoryPersistence {
  readonly #database: ProductDatabase
  /**
   * Holds one project: loading another replaces it.
   */
  #latest: { readonly key: string; readonly projectId: string; readonly history: CalibrationHistory } | undefined

  constructor(database: ProductDatabase) {
    this.#database = database
  }

  async load(projectId: string): Promise<CalibrationHistory> {
    requireFilled({ "Project ID": projectId })
    return readTogether(this.#database, () => {
      // The project is part of the key, because two projects without records have equal stamps. A
      // second final check turns the evidence part from "1 1" into "2 1": one more row, still one
      // current.
      const key = JSON.stringify([projectId, this.#database.prepare(stamp).get(projectId)])
      // With an equal key, callers get the very same object again.
      if (this.#latest?.key !== key) this.#latest = { key, projectId, history: this.#read(projectId) }
      return this.#latest.history
    })
  }

  #read(projectId: string): CalibrationHistory {
    // What is held of another project is no help here, so everything is then read anew.
    const known = this.#latest?.projectId === projectId ? this.#latest.history : undefined
    const knownEvidence = new Map(known?.evidence.map((found) => [found.id, found]))
    // Each version has some for every page. Of what is stored only `current` changes.
    const evidenceFrom = (row: Row) => {
      const found = knownEvidence.get(String(row["id"]))
      // An ID not held gives undefined, which equals neither true nor false, so the row is
      // converted. So is one whose `current` has changed.
      return found?.current === (row["current"] === 1) ? found : evidenceTable.fromRow(row)
    }
    const rowsOf = (table: string, time: string) =>
      this.#database.prepare(`SELECT * FROM ${table} WHERE project_id = ? ORDER BY ${time}`).all(projectId)
    // Outdated and revoked records are included, as no query asks for `current`.
    return {
      versions: listVersions(this.#database, projectId, known?.versions),
      proposals: listProposals(this.#database, projectId),
      evidence: rowsOf("check_evidence", "checked_at").map(evidenceFrom),
      warningAcceptances: rowsOf("warning_acceptances", "accepted_at").map(acceptanceTable.fromRow),
      confirmations: rowsOf("delivery_confirmations", "confirmed_at").map(confirmationTable.fromRow),
    }
  }
}
