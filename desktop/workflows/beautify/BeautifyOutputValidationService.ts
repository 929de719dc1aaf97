import type { BeautifyValidation } from "@vantelo/contracts/beautify"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { LocalBeautifyArtifactStore } from "../../storage/documents/LocalBeautifyArtifactStore.ts"
import type { DazUrezidBeautifyAdapter } from "./DazUrezidBeautifyAdapter.ts"

export interface OutputValidationOptions {
  readonly artifacts: Pick<LocalBeautifyArtifactStore, "loadLock" | "loadPlan" | "saveValidation">
  readonly dazUrezid: Pick<DazUrezidBeautifyAdapter, "validateBeautifyOutput">
}

/** The redrawn deck doesn't say what the old one said. */
export class BeautifyOutputValidationError extends Error {
  override readonly name = "BeautifyOutputValidationError"
  readonly validation: BeautifyValidation

  constructor(validation: BeautifyValidation) {
    const { slideNumber, detail } = validation.findings.find(({ level }) => level === "error") ?? {}
    super(`Beautify output differs from its source${slideNumber ? ` on slide ${slideNumber}` : ""}: ${detail}`)
    this.validation = validation
  }
}

/** Lets a redrawn deck leave only if no word and no number is lost. */
export class BeautifyOutputValidationService {
  readonly #options: OutputValidationOptions

  constructor(options: OutputValidationOptions) {
    this.#options = options
  }

  async validate(output: {
    readonly project: ProjectSnapshot
    readonly outputRelativePath: string
    readonly outputFileName: string
    readonly signal: AbortSignal
  }): Promise<BeautifyValidation> {
    const { artifacts, dazUrezid } = this.#options
    const { project } = output
    if (project.workflowType !== "beautify-pptx" || project.status !== "EXPORTING") {
      throw new Error("Beautify output validation requires an exporting Beautify Project")
    }
    const [lock, plan] = await Promise.all([artifacts.loadLock(project), artifacts.loadPlan(project)])
    if (!lock || plan?.status !== "confirmed" || plan.contentDigest !== lock.contentDigest) {
      throw new Error("Beautify output validation requires the confirmed content lock")
    }
    const validation = await dazUrezid.validateBeautifyOutput({ ...output, lock, plan })
    await artifacts.saveValidation(project, validation)
    if (!validation.passed) throw new BeautifyOutputValidationError(validation)
    return validation
  }
}
