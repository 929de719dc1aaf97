import { normalize } from "node:path"
import type { ExportArtifactResult } from "@vantelo/contracts/export"
import type { QualityCheckResult } from "@vantelo/contracts/quality"
import type { DazUrezidCapability, DazUrezidProjectRef } from "@vantelo/contracts/runtimeStatus"
import { requireAbsolute } from "../files/paths.ts"
import { canonicalDazUrezidProject } from "./canonicalDazUrezidProject.ts"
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
import type { DazUrezidRuntimeResolver, ResolvedDazUrezidRuntime } from "./skillPack/DazUrezidRuntimeResolver.ts"

/** What a task needs besides that which the adapter knows. */
type Details<Task extends RuntimeTask> = Omit<Task, "project" | "runtime" | "pythonExecutable">

export interface RuntimeAdapterOptions {
  readonly pythonExecutable: string
  readonly checkTemplateFidelity?: TemplateFidelityCheck
}

/** The presentation runtime, as everything else uses it: with the skill pack that each project was made with. */
export class DazUrezidRuntimeAdapter {
  readonly #resolver: Pick<DazUrezidRuntimeResolver, "resolve">
  readonly #pythonExecutable: string
  readonly #checkTemplateFidelity: TemplateFidelityCheck | undefined

  constructor(
    resolver: Pick<DazUrezidRuntimeResolver, "resolve">,
    { pythonExecutable, checkTemplateFidelity }: RuntimeAdapterOptions,
  ) {
    this.#resolver = resolver
    this.#pythonExecutable = normalize(requireAbsolute("Python executable path", pythonExecutable))
    this.#checkTemplateFidelity = checkTemplateFidelity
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
