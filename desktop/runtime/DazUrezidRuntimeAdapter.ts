import { normalize } from "node:path"
import type { ConfirmUiConfirmPayload, ConfirmUiRecommendations } from "@vantelo/contracts/confirmUi"
import type { ExportArtifactResult } from "@vantelo/contracts/export"
import type { QualityCheckResult } from "@vantelo/contracts/quality"
import type { DazUrezidCapability, DazUrezidProjectRef } from "@vantelo/contracts/runtimeStatus"
import { requireAbsolute } from "../files/paths.ts"
import { canonicalDazUrezidProject } from "./canonicalDazUrezidProject.ts"
import { Confirmations, type ConfirmationSession } from "./confirmation/Confirmations.ts"
import type { RequestFetch } from "./confirmation/ConfirmUiClient.ts"
import { DazUrezidAdapterError } from "./DazUrezidAdapterError.ts"
import {
  type PagePreflight,
  type PagePreflightTask,
  runRuntimePagePreflight,
  type TemplateFidelityCheck,
} from "./deck/runRuntimePagePreflight.ts"
import { type PptxExportTask, runRuntimePptxExport } from "./deck/runRuntimePptxExport.ts"
import { type QualityCheckTask, runRuntimeQualityCheck } from "./deck/runRuntimeQualityCheck.ts"
import { runnerFor, type RuntimeTask } from "./deck/RuntimeTask.ts"
import { complaintOf, hasSucceeded } from "./process/EndedProcess.ts"
import { checkInstalledTemplateFidelity } from "./templates/checkInstalledTemplateFidelity.ts"
import { installTemplateWorkspace } from "./templates/installTemplateWorkspace.ts"
import type { DazUrezidRuntimeResolver, ResolvedDazUrezidRuntime } from "./skillPack/DazUrezidRuntimeResolver.ts"

/** What a task needs besides that which the adapter knows. */
type Details<Task extends RuntimeTask> = Omit<Task, "project" | "runtime" | "pythonExecutable">

const TEMPLATE_HANDOFF_TIMEOUT_MS = 120_000

export interface RuntimeAdapterOptions {
  readonly pythonExecutable: string
  readonly checkTemplateFidelity?: TemplateFidelityCheck
  /** Carries the requests to confirmation servers. */
  readonly fetch?: RequestFetch
}

/** The presentation runtime, as everything else uses it: with the skill pack that each project was made with. */
export class DazUrezidRuntimeAdapter {
  readonly #resolver: Pick<DazUrezidRuntimeResolver, "resolve">
  readonly #pythonExecutable: string
  readonly #checkTemplateFidelity: TemplateFidelityCheck
  readonly #confirmations: Confirmations

  constructor(
    resolver: Pick<DazUrezidRuntimeResolver, "resolve">,
    { pythonExecutable, checkTemplateFidelity = checkInstalledTemplateFidelity, fetch }: RuntimeAdapterOptions,
  ) {
    this.#resolver = resolver
    this.#pythonExecutable = normalize(requireAbsolute("Python executable path", pythonExecutable))
    this.#checkTemplateFidelity = checkTemplateFidelity
    this.#confirmations = new Confirmations(fetch)
  }

  async resolveRuntime(project: DazUrezidProjectRef): Promise<ResolvedDazUrezidRuntime> {
    return this.#resolver.resolve(await canonicalDazUrezidProject(project))
  }

  async capabilities(project: DazUrezidProjectRef): Promise<readonly DazUrezidCapability[]> {
    return (await this.resolveRuntime(project)).capabilities
  }

  async checkQuality(project: DazUrezidProjectRef, details: Details<QualityCheckTask>): Promise<QualityCheckResult> {
    return runRuntimeQualityCheck({ ...(await this.#task(project)), ...details })
  }

  async preflightPage(project: DazUrezidProjectRef, details: Details<PagePreflightTask>): Promise<PagePreflight> {
    const checkTemplateFidelity = this.#checkTemplateFidelity
    return runRuntimePagePreflight({ checkTemplateFidelity, ...(await this.#task(project)), ...details })
  }

  async exportPptx(project: DazUrezidProjectRef, details: Details<PptxExportTask>): Promise<ExportArtifactResult> {
    return runRuntimePptxExport({ ...(await this.#task(project)), ...details })
  }

  /** Starts the server that asks the user of a project to confirm its strategy and its design. */
  async startConfirmation(input: DazUrezidProjectRef): Promise<ConfirmationSession> {
    const project = await canonicalDazUrezidProject(input)
    return this.#confirmations.start(project, async () => {
      const runtime = await this.#resolver.resolve(project)
      const runner = runnerFor({ project, runtime, pythonExecutable: this.#pythonExecutable })
      return { runner, runtimeVersion: runtime.version }
    })
  }

  recommendations(sessionId: string): Promise<ConfirmUiRecommendations> {
    return this.#confirmations.recommendations(sessionId)
  }

  confirm(sessionId: string, payload: ConfirmUiConfirmPayload): Promise<void> {
    return this.#confirmations.confirm(sessionId, payload)
  }

  stopConfirmation(sessionId: string): Promise<void> {
    return this.#confirmations.stop(sessionId)
  }

  /** Leaves in the project's files which templates the user has confirmed. */
  async completeTemplateSelection(input: DazUrezidProjectRef): Promise<void> {
    const task = await this.#task(input)
    const options = { timeoutMs: TEMPLATE_HANDOFF_TIMEOUT_MS }
    const run = await runnerFor(task).completeTemplateSelection(task.project.projectPath, options)
    if (hasSucceeded(run)) return
    const message = `DAZ Urezid template handoff failed: ${complaintOf(run)}`
    throw new DazUrezidAdapterError("TEMPLATE_HANDOFF_FAILED", message)
  }

  /** Copies the project's templates to where its pages find them. */
  async installTemplateWorkspace(input: DazUrezidProjectRef): Promise<"free-design" | "installed"> {
    const { project, runtime } = await this.#task(input)
    return installTemplateWorkspace({ projectPath: project.projectPath, skillRoot: runtime.skillRoot })
  }

  /** Fails unless the skill pack still names those whose work it holds. */
  async assertAttribution(project: DazUrezidProjectRef): Promise<void> {
    const run = await runnerFor(await this.#task(project)).run("attributionGuard")
    if (hasSucceeded(run)) return
    const message = `DAZ Urezid attribution postcondition failed: ${complaintOf(run)}`
    throw new DazUrezidAdapterError("ATTRIBUTION_FAILED", message)
  }

  async #task(input: DazUrezidProjectRef): Promise<RuntimeTask> {
    const project = await canonicalDazUrezidProject(input)
    const runtime = await this.#resolver.resolve(project)
    return { project, runtime, pythonExecutable: this.#pythonExecutable }
  }
}
