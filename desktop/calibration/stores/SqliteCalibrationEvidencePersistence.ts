/*
 * Stores checks of a version and the decisions made on them, and keeps track of which still count.
 * Writes run through `#write`, which opens a transaction and refuses a version that isn't the
 * project's current one. A new final check marks the older final evidence, acceptances and
 * confirmations of its version as outdated, then takes over acceptances from the version before.
 * Accepting and confirming need the final evidence that is current, so a decision can't be added
 * to a check that has been replaced. Rows are marked, not deleted.
 */
import {
  type CalibrationEvidence,
  calibrationEvidenceSchema,
  type DeliveryConfirmation,
  deliveryConfirmationSchema,
  type WarningAcceptance,
  warningAcceptanceSchema,
} from "@vantelo/contracts/calibration"
import type { ProductDatabase, SqlValue } from "../../storage/ProductDatabase.ts"
import { issueTable } from "../../storage/quality/qualityTables.ts"
import { readTogether, type Synchronous, transaction } from "../../storage/transaction.ts"
import { currentVersionId } from "./CalibrationVersion.ts"
import { acceptanceTable, carriedId, confirmationTable, evidenceTable, ruleIdOf } from "./CheckEvidence.ts"
import { requireFilled } from "./recordRules.ts"

/**
 * Includes outdated records, so a reader has to look at `current`. `confirmation` is missing if
 * the version never had one.
 */
export interface EvidenceBundle {
  readonly evidence: readonly CalibrationEvidence[]
  readonly warningAcceptances: readonly WarningAcceptance[]
  /** The one that counts, or else the last one that did. */
  readonly confirmation?: DeliveryConfirmation
}

/** Checks, accepted warnings and confirmations of each version. What something newer outdates stays, but isn't current. */
export class SqliteCalibrationEvidencePersistence {
  readonly #database: ProductDatabase

  constructor(database: ProductDatabase) {
    this.#database = database
  }

  async load(projectId: string, versionId: string): Promise<EvidenceBundle> {
    requireFilled({ "Project ID": projectId, "Calibration Version ID": versionId })
    return readTogether(this.#database, () => {
      // The version needn't be the current one, so older ones can be looked at. One of another
      // project isn't found.
      const version = this.#find("calibration_versions WHERE project_id = ? AND id = ?", projectId, versionId)
      if (!version) throw new Error("Calibration Version is stale")
      const rowsOf = (table: string, order: string) =>
        this.#database.prepare(`SELECT * FROM ${table} WHERE ${ofVersion} ORDER BY ${order}`).all(projectId, versionId)
      // `current` is 1 or 0, so the one that counts comes first whatever its time: a current one
      // of 9:00 goes before an outdated one of 10:00.
      const [confirmation] = rowsOf("delivery_confirmations", "current DESC, confirmed_at DESC, id DESC LIMIT 1")
      return {
        evidence: rowsOf("check_evidence", "checked_at, id").map(evidenceTable.fromRow),
        warningAcceptances: rowsOf("warning_acceptances", "accepted_at, id").map(acceptanceTable.fromRow),
        ...(confirmation && { confirmation: confirmationTable.fromRow(confirmation) }),
      }
    })
  }

  /** Answers with the evidence that counts: an equal check of the version that is stored already, or this one. */
  async ensureEvidence(projectId: string, input: CalibrationEvidence): Promise<CalibrationEvidence> {
    const evidence = calibrationEvidenceSchema.parse(input)
    return this.#write(projectId, evidence.calibrationVersionId, () => this.#ensure(projectId, evidence))
  }

  /** The same for all pages of a version in one go: each on its own would wait for the disk. */
  async ensureAll(projectId: string, versionId: string, inputs: readonly CalibrationEvidence[]): Promise<void> {
    // Parsed before the transaction begins, so one malformed input stops the call with nothing
    // written.
    const all = inputs.map((input) => calibrationEvidenceSchema.parse(input))
    // One transaction for all: if one names an unknown run, none is kept.
    this.#write(projectId, versionId, () => void all.map((evidence) => this.#ensure(projectId, evidence)))
  }

  async acceptWarning(
    projectId: string,
    input: WarningAcceptance,
    expectedQualityRunId: string,
  ): Promise<WarningAcceptance> {
    const acceptance = warningAcceptanceSchema.parse(input)
    const { calibrationVersionId, evidenceId, issueId } = acceptance
    return this.#write(projectId, calibrationVersionId, () => {
      // The caller names the run it showed. If another check has become current since, nothing is
      // found and the decision isn't applied to it.
      const evidence = this.#find(
        `${currentFinalEvidence} AND quality_run_id = ?`,
        evidenceId,
        calibrationVersionId,
        expectedQualityRunId,
      )
      if (!evidence) throw new Error("Warning acceptance evidence is stale")
      this.#requireWarning(projectId, acceptance, expectedQualityRunId)
      const stored = this.#find(
        "warning_acceptances WHERE calibration_version_id = ? AND evidence_id = ? AND issue_id = ? AND current = 1",
        calibrationVersionId,
        evidenceId,
        issueId,
      )
      // Accepting again changes nothing: the first acceptance is returned with its own ID, reason
      // and note. A revoked one has `current = 0` and isn't found, so the warning can be accepted
      // anew.
      if (stored) return acceptanceTable.fromRow(stored)
      const accepted = { ...acceptance, current: true }
      acceptanceTable.insert(this.#database, projectId, accepted)
      return accepted
    })
  }

  /** Takes the confirmation of the version back as well, since it was given with the warning accepted. */
  async revokeWarningAcceptance(projectId: string, versionId: string, acceptanceId: string): Promise<void> {
    this.#write(projectId, versionId, () => {
      // `current = 1` in the condition makes the count tell the outcome: an unknown ID, another
      // version and an earlier revocation all change 0 rows.
      const { changes } = this.#database
        .prepare(
          "UPDATE warning_acceptances SET current = 0 WHERE id = ? AND calibration_version_id = ? AND current = 1",
        )
        .run(acceptanceId, versionId)
      if (Number(changes) === 0) throw new Error("Warning acceptance is stale")
      this.#outdate("delivery_confirmations", projectId, versionId)
    })
  }

  async confirmDelivery(projectId: string, input: DeliveryConfirmation): Promise<DeliveryConfirmation> {
    const confirmation = { ...deliveryConfirmationSchema.parse(input), current: true }
    const { calibrationVersionId, evidenceId } = confirmation
    return this.#write(projectId, calibrationVersionId, () => {
      if (!this.#find(currentFinalEvidence, evidenceId, calibrationVersionId)) {
        throw new Error("Delivery confirmation evidence is stale")
      }
      // Before the insertion, since it would mark the new row as well. This way a version has at
      // most one confirmation that counts.
      this.#outdate("delivery_confirmations", projectId, calibrationVersionId)
      confirmationTable.insert(this.#database, projectId, confirmation)
      return confirmation
    })
  }

  /**
   * The order matters: look for an equal check, outdate the older ones, insert, then carry
   * acceptances over. The caller has to be inside `#write`.
   */
  #ensure(projectId: string, evidence: CalibrationEvidence): CalibrationEvidence {
    const { qualityRunId, calibrationVersionId } = evidence
    // Evidence without a run, such as a local check, skips this. A run of another project counts
    // as not found.
    if (qualityRunId && !this.#find("quality_runs WHERE id = ? AND project_id = ?", qualityRunId, projectId)) {
      throw new Error("Quality Run was not found")
    }
    // Has to come before the outdating, or storing the same check twice would wipe out the
    // decisions made on it.
    const stored = this.#findEqual(projectId, evidence)
    if (stored) return stored
    const isFinal = evidence.category === "FINAL_QUALITY"
    // Marks every current final check of the version, so it has to run before the new one is
    // inserted.
    if (isFinal) this.#outdateFinal(projectId, calibrationVersionId)
    evidenceTable.insert(this.#database, projectId, evidence)
    // After the outdating, which would otherwise mark the carried acceptances too.
    if (isFinal) this.#carryAcceptances(projectId, evidence)
    return evidence
  }

  /** All writes concern the project's current version. */
  #write<Result>(projectId: string, versionId: string, work: () => Synchronous<Result>): Result {
    requireFilled({ "Calibration Version ID": versionId })
    return transaction<Result>(this.#database, () => {
      // Asked inside the transaction, so that the answer belongs to the state that `work` writes
      // to.
      if (currentVersionId(this.#database, projectId) !== versionId) throw new Error("Calibration Version is stale")
      return work()
    })
  }

  /**
   * Equal means the same version, category, scope and run. Result, counts and time aren't
   * compared, so the stored values win. The scope is compared as JSON text, in which the order of
   * keys counts. `IS` is needed for a missing run, since `= NULL` matches nothing in SQL.
   */
  #findEqual(projectId: string, { calibrationVersionId, category, scope, qualityRunId }: CalibrationEvidence) {
    const row = this.#find(
      `check_evidence WHERE ${ofVersion} AND category = ? AND scope_json = ?
         AND quality_run_id IS ? AND current = 1 ORDER BY checked_at DESC, id DESC`,
      projectId,
      calibrationVersionId,
      category,
      JSON.stringify(scope),
      qualityRunId ?? null,
    )
    return row && evidenceTable.fromRow(row)
  }

  /** A newer final check leaves nothing of what was decided on an older one. */
  #outdateFinal(projectId: string, versionId: string) {
    // Local checks of pages keep counting.
    this.#outdate("check_evidence", projectId, versionId, "AND category = 'FINAL_QUALITY'")
    this.#outdate("warning_acceptances", projectId, versionId)
    this.#outdate("delivery_confirmations", projectId, versionId)
  }

  /**
   * `table` and `condition` become part of the SQL text, because placeholders can stand only for
   * values.
   */
  #outdate(table: string, projectId: string, versionId: string, condition = "") {
    this.#database
      .prepare(`UPDATE ${table} SET current = 0 WHERE ${ofVersion} AND current = 1 ${condition}`)
      .run(projectId, versionId)
  }

  /**
   * Looks only among the warnings of the run, so an error can't be accepted. An issue without a
   * slide needs an acceptance without a page.
   */
  #requireWarning(projectId: string, { issueId, ruleId, pageId }: WarningAcceptance, runId: string) {
    const issue = this.#listWarnings(projectId, runId).find(({ id }) => id === issueId)
    if (!issue || ruleIdOf(issue) !== ruleId || issue.slideId !== pageId) {
      throw new Error("Warning acceptance does not match the current Quality issue")
    }
  }

  /** Warnings that the user accepted in the version before stay accepted on pages that haven't changed since. */
  #carryAcceptances(projectId: string, { id: evidenceId, calibrationVersionId, qualityRunId }: CalibrationEvidence) {
    // Joins the version to its base, and a page to the same slide there with the same digest. If
    // slides A and B had accepted warnings and only A was edited, B's are found. An acceptance
    // without a slide joins no page and is dropped. It reaches back one version only: if version 2
    // had no final check, version 3 gets nothing from version 1.
    const accepted = this.#database
      .prepare(
        `SELECT acceptance.* FROM warning_acceptances acceptance
         JOIN calibration_versions version ON version.base_version_id = acceptance.calibration_version_id
         JOIN calibration_version_slides page ON page.version_id = version.id AND page.slide_id = acceptance.slide_id
         JOIN calibration_version_slides earlier ON earlier.version_id = version.base_version_id
           AND earlier.slide_id = page.slide_id AND earlier.content_digest = page.content_digest
         WHERE version.id = ? AND acceptance.current = 1 ORDER BY acceptance.accepted_at, acceptance.id`,
      )
      .all(calibrationVersionId)
      .map(acceptanceTable.fromRow)
    if (accepted.length === 0) return
    const warnings = this.#listWarnings(projectId, qualityRunId ?? "")
    for (const acceptance of accepted) {
      // No break after a match: one acceptance covers each warning of its rule on the page, so two
      // such warnings give two rows.
      for (const issue of warnings) {
        if (issue.slideId !== acceptance.pageId || ruleIdOf(issue) !== acceptance.ruleId) continue
        const id = carriedId(acceptance.id, evidenceId, issue.id)
        // Reason, note and time stay those of the user's decision. Only what ties it to a check is
        // replaced.
        const carried = { ...acceptance, id, calibrationVersionId, evidenceId, issueId: issue.id }
        acceptanceTable.insert(this.#database, projectId, carried)
      }
    }
  }

  #listWarnings(projectId: string, runId: string) {
    return this.#database
      .prepare("SELECT * FROM quality_issues WHERE run_id = ? AND project_id = ? AND severity = 'warning' ORDER BY id")
      .all(runId, projectId)
      .map(issueTable.fromRow)
  }

  /**
   * `place` is whatever follows FROM, conditions and order included. The values fill its question
   * marks from left to right.
   */
  #find(place: string, ...values: SqlValue[]) {
    return this.#database.prepare(`SELECT * FROM ${place} LIMIT 1`).get(...values)
  }
}

/**
 * Binds the project first, then the version. Callers have to pass them in this order.
 */
const ofVersion = "project_id = ? AND calibration_version_id = ?"

/**
 * Names no project, since `#write` has already matched the version to it.
 */
const currentFinalEvidence =
  "check_evidence WHERE id = ? AND calibration_version_id = ? AND category = 'FINAL_QUALITY' AND current = 1"
