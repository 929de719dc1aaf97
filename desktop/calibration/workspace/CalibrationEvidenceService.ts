import {
  type CalibrationEvidence,
  calibrationEvidenceSchema,
  deliveryConfirmationSchema,
  type WarningAcceptance,
  warningAcceptanceSchema,
} from "@vantelo/contracts/calibration"
import type {
  EvidenceBundle,
  SqliteCalibrationEvidencePersistence,
} from "../stores/SqliteCalibrationEvidencePersistence.ts"

export interface AcceptedIssue {
  readonly id: string
  readonly ruleId: string
  readonly pageId?: string | undefined
  readonly severity: "warning" | "error"
}

export interface PageCheck {
  readonly pageId: string
  readonly errorCount: number
  readonly warningCount: number
}

type Reason = Pick<WarningAcceptance, "reason" | "note">

interface Options {
  readonly store: SqliteCalibrationEvidencePersistence
  readonly id: () => string
  readonly now?: () => string
}

const resultOf = (errorCount: number, warningCount: number): CalibrationEvidence["result"] => {
  if (errorCount > 0) return "FAILED"
  return warningCount > 0 ? "PASSED_WITH_WARNINGS" : "PASSED"
}

/** Turns what checks find, and what the user decides about it, into records. */
export class CalibrationEvidenceService {
  readonly #store: SqliteCalibrationEvidencePersistence
  readonly #id: () => string
  readonly #now: () => string

  constructor({ store, id, now = () => new Date().toISOString() }: Options) {
    this.#store = store
    this.#id = id
    this.#now = now
  }

  load(projectId: string, versionId: string): Promise<EvidenceBundle> {
    return this.#store.load(projectId, versionId)
  }

  /** What the quick checks of single pages have found. */
  async ensureLocal(projectId: string, calibrationVersionId: string, checks: readonly PageCheck[]): Promise<void> {
    const evidence = checks.map(({ pageId, errorCount, warningCount }) => {
      const scope = { kind: "PAGE", pageId } as const
      return this.#describe({ calibrationVersionId, scope, category: "LOCAL_CHECK", errorCount, warningCount })
    })
    await this.#store.ensureAll(projectId, calibrationVersionId, evidence)
  }

  ensureFinal(
    projectId: string,
    calibrationVersionId: string,
    qualityRunId: string,
    errorCount: number,
    warningCount: number,
  ) {
    const found = { scope: { kind: "DECK" }, category: "FINAL_QUALITY", errorCount, warningCount } as const
    if (projectId.trim() === "") throw new Error("Project ID is required")
    return this.#store.ensureEvidence(projectId, this.#describe({ calibrationVersionId, qualityRunId, ...found }))
  }

  async acceptWarning(
    projectId: string,
    calibrationVersionId: string,
    evidence: CalibrationEvidence,
    { id: issueId, ruleId, pageId, severity }: AcceptedIssue,
    { reason, note }: Reason,
  ): Promise<WarningAcceptance> {
    const runId = finalRunOf(evidence, calibrationVersionId)
    if (runId === undefined) throw new Error("Warning acceptance requires current final evidence")
    if (severity !== "warning") throw new Error("Only a warning can be accepted")
    const acceptance = warningAcceptanceSchema.parse({
      id: this.#id(),
      calibrationVersionId,
      evidenceId: evidence.id,
      issueId,
      ruleId,
      ...(pageId !== undefined && { pageId }),
      reason,
      ...(note !== undefined && { note }),
      current: true,
      acceptedAt: this.#now(),
    })
    return this.#store.acceptWarning(projectId, acceptance, runId)
  }

  revoke(projectId: string, versionId: string, acceptanceId: string): Promise<void> {
    return this.#store.revokeWarningAcceptance(projectId, versionId, acceptanceId)
  }

  async confirm(projectId: string, calibrationVersionId: string, evidence: CalibrationEvidence) {
    if (finalRunOf(evidence, calibrationVersionId) === undefined) {
      throw new Error("Delivery confirmation requires current final evidence")
    }
    if (evidence.result === "FAILED") throw new Error("A deck with errors can't be delivered")
    const decided = { calibrationVersionId, evidenceId: evidence.id, current: true, confirmedAt: this.#now() }
    return this.#store.confirmDelivery(projectId, deliveryConfirmationSchema.parse({ id: this.#id(), ...decided }))
  }

  #describe(found: Omit<CalibrationEvidence, "id" | "result" | "current" | "checkedAt">): CalibrationEvidence {
    const result = resultOf(found.errorCount, found.warningCount)
    return calibrationEvidenceSchema.parse({ ...found, id: this.#id(), result, current: true, checkedAt: this.#now() })
  }
}

const finalRunOf = ({ category, current, qualityRunId, ...evidence }: CalibrationEvidence, versionId: string) =>
  evidence.calibrationVersionId === versionId && category === "FINAL_QUALITY" && current ? qualityRunId : undefined
