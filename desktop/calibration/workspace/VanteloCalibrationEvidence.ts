import type { CalibrationCommand } from "@vantelo/contracts/calibrationCommands"
import type { QualityCenterSnapshot } from "@vantelo/contracts/quality"
import type { QualityCenterService } from "../../lifecycle/quality/QualityCenterService.ts"
import { sha256 } from "../../files/sha256.ts"
import { type CalibrationVersion, requireCurrent } from "../stores/CalibrationVersion.ts"
import { ruleIdOf } from "../stores/CheckEvidence.ts"
import type {
  EvidenceBundle,
  SqliteCalibrationEvidencePersistence,
} from "../stores/SqliteCalibrationEvidencePersistence.ts"
import type { SqliteCalibrationPersistence } from "../stores/SqliteCalibrationPersistence.ts"
import type { XmlLocalCalibrationChecker } from "../svg-edit/XmlLocalCalibrationChecker.ts"
import { CalibrationEvidenceService } from "./CalibrationEvidenceService.ts"
import { currentFinalQuality } from "./calibrationIssues.ts"
import { Recollection } from "./Recollection.ts"

type Command<Type extends CalibrationCommand["type"]> = Extract<CalibrationCommand, { type: Type }>

interface Options {
  readonly store: SqliteCalibrationEvidencePersistence
  readonly versions: Pick<SqliteCalibrationPersistence, "loadCurrentVersion">
  readonly quality: Pick<QualityCenterService, "load">
  readonly checker: XmlLocalCalibrationChecker
  readonly id: () => string
}

type PageFindings = ReturnType<XmlLocalCalibrationChecker["check"]>

/** What is known about the current version's quality, and what the user says to it. */
export class VanteloCalibrationEvidence {
  readonly #options: Options
  readonly #evidence: CalibrationEvidenceService
  readonly #checks = new Recollection<PageFindings>()

  constructor(options: Options) {
    this.#options = options
    this.#evidence = new CalibrationEvidenceService(options)
  }

  /** Checks the pages that nobody has checked yet, and takes the deck's latest check over if it speaks for the version. */
  async synchronize(
    projectId: string,
    version: CalibrationVersion,
    pages: readonly { readonly id: string; readonly svg: string }[],
    quality: QualityCenterSnapshot,
  ): Promise<EvidenceBundle> {
    const { evidence } = await this.#evidence.load(projectId, version.id)
    const known = new Set(evidence.map(({ scope }) => (scope.kind === "PAGE" ? scope.pageId : undefined)))
    const unchecked = pages.filter(({ id }) => !known.has(id))
    if (unchecked.length > 0) {
      this.#checks.turnOver()
      const checks = unchecked.map(({ id, svg }) => ({ pageId: id, ...this.#check(svg) }))
      await this.#evidence.ensureLocal(projectId, version.id, checks)
    }
    const { run } = quality
    if (run && currentFinalQuality(version, quality)) {
      await this.#evidence.ensureFinal(projectId, version.id, run.id, run.errorCount, run.warningCount)
    }
    return this.#evidence.load(projectId, version.id)
  }

  /** A new version has one new page: the others are what they were. */
  #check(svg: string): PageFindings {
    return this.#checks.get(sha256(svg), () => this.#options.checker.check(svg))
  }

  async accept({ projectId, evidenceId, issueId, ...command }: Command<"ACCEPT_WARNING">): Promise<void> {
    const { version, quality, bundle } = await this.#read(projectId, command.calibrationVersionId)
    const evidence = bundle.evidence.find(({ id }) => id === evidenceId)
    const issue = quality.issues.find(({ id }) => id === issueId)
    if (!evidence || !issue || !currentFinalQuality(version, quality)) throw new Error("Calibration warning is stale")
    const severity = issue.severity === "warning" ? "warning" : "error"
    const accepted = { id: issue.id, ruleId: ruleIdOf(issue), pageId: issue.slideId, severity } as const
    await this.#evidence.acceptWarning(projectId, version.id, evidence, accepted, command)
  }

  async revoke({ projectId, calibrationVersionId, acceptanceId }: Command<"REVOKE_WARNING_ACCEPTANCE">) {
    await requireCurrent(this.#options.versions, projectId, calibrationVersionId)
    await this.#evidence.revoke(projectId, calibrationVersionId, acceptanceId)
  }

  async confirm({ projectId, calibrationVersionId, evidenceId }: Command<"CONFIRM_DELIVERY">): Promise<void> {
    const { version, quality, bundle } = await this.#read(projectId, calibrationVersionId)
    const evidence = bundle.evidence.find(({ id }) => id === evidenceId)
    if (!evidence || !currentFinalQuality(version, quality)) throw new Error("Delivery evidence is stale")
    await this.#evidence.confirm(projectId, version.id, evidence)
  }

  async #read(projectId: string, versionId: string) {
    const version = await requireCurrent(this.#options.versions, projectId, versionId)
    const quality = await this.#options.quality.load(projectId)
    return { version, quality, bundle: await this.#evidence.load(projectId, versionId) }
  }
}
