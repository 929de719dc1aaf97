import type { BeautifyPlan, BeautifyWorkspace } from "@vantelo/contracts/beautify"
import type { QuickGenerationWorkflowService } from "../../lifecycle/generation/QuickGenerationWorkflowService.ts"
import type { SeenProject } from "../../lifecycle/project/requireSeenProject.ts"
import { DazUrezidAdapterError } from "../../runtime/DazUrezidAdapterError.ts"
import type { BeautifyAnalysisService } from "./BeautifyAnalysisService.ts"
import type { BeautifyConfirmationService, PlanRevision } from "./BeautifyConfirmationService.ts"
import type { BeautifySourceService } from "./BeautifySourceService.ts"
import type { BeautifyWorkspaceService } from "./BeautifyWorkspaceService.ts"

export interface BeautifyParts {
  readonly workspace: Pick<BeautifyWorkspaceService, "load">
  readonly sources: Pick<BeautifySourceService, "importSource">
  /** Missing without the presentation runtime. */
  readonly analysis?: Pick<BeautifyAnalysisService, "start"> | undefined
  readonly confirmation: Pick<BeautifyConfirmationService, "prepare" | "revise" | "confirm">
  readonly generation: Pick<QuickGenerationWorkflowService, "startBeautify" | "stop">
}

/** What the page of a beautify project can ask for. Each answer is the project as it is then. */
export class VanteloDesktopBeautifyService {
  readonly #parts: BeautifyParts

  constructor(parts: BeautifyParts) {
    this.#parts = parts
  }

  async loadBeautify(projectId: string): Promise<BeautifyWorkspace> {
    const { workspace, confirmation } = this.#parts
    const found = await workspace.load(projectId)
    if (found.projectStatus !== "WAITING_STRATEGY_CONFIRMATION" || found.plan) return found
    // The application ended between reading the deck and planning its design.
    await confirmation.prepare(found)
    return workspace.load(projectId)
  }

  async importBeautifySource(seen: SeenProject, sourcePaths: readonly string[]): Promise<BeautifyWorkspace> {
    if (sourcePaths.length > 0) await this.#parts.sources.importSource({ ...seen, sourcePaths })
    return this.loadBeautify(seen.projectId)
  }

  async analyzeBeautify(seen: SeenProject): Promise<BeautifyWorkspace> {
    const { analysis } = this.#parts
    if (!analysis) throw new DazUrezidAdapterError("RUNTIME_NOT_FOUND", "Beautify analysis runtime is unavailable")
    await analysis.start(seen)
    return this.loadBeautify(seen.projectId)
  }

  async reviseBeautifyPlan(revision: PlanRevision): Promise<BeautifyWorkspace> {
    await this.#parts.confirmation.revise(revision)
    return this.loadBeautify(revision.projectId)
  }

  async confirmBeautifyPlan(
    seen: SeenProject & { readonly planRevision: BeautifyPlan["revision"] },
  ): Promise<BeautifyWorkspace> {
    const { project } = await this.#parts.confirmation.confirm(seen)
    return this.startBeautify({ projectId: project.id, projectRevision: project.statusRevision })
  }

  async startBeautify(seen: SeenProject): Promise<BeautifyWorkspace> {
    await this.#parts.generation.startBeautify(seen)
    return this.loadBeautify(seen.projectId)
  }

  async stopBeautify(projectId: string): Promise<BeautifyWorkspace> {
    await this.#parts.generation.stop(projectId)
    return this.loadBeautify(projectId)
  }
}
