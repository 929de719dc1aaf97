import { randomUUID } from "node:crypto"
import { beautifyPlanSchema, type BeautifyContentLock, type BeautifyPlan } from "@vantelo/contracts/beautify"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { moveStored } from "../../lifecycle/project/moveProject.ts"
import { requireSeenProject, type SeenProject } from "../../lifecycle/project/requireSeenProject.ts"
import type { LocalBeautifyArtifactStore } from "../../storage/documents/LocalBeautifyArtifactStore.ts"
import type { LocalProjectRecoveryPersistence } from "../../storage/LocalProjectRecoveryPersistence.ts"
import { StaleRevision } from "../../storage/StaleRevision.ts"
import { initialPlan } from "./initialPlan.ts"

export interface ConfirmationServiceOptions {
  readonly projects: Pick<LocalProjectRecoveryPersistence, "load" | "saveState">
  readonly artifacts: Pick<LocalBeautifyArtifactStore, "loadLock" | "loadPlan" | "savePlan">
  readonly now?: () => string
}

export interface PlanRevision extends SeenProject {
  /** The revision of the plan that the user has edited. */
  readonly expectedPlanRevision: number
  readonly plan: BeautifyPlan
}

/** A deck that is redrawn has no template and no outline to choose. */
const confirmed = ["WAITING_TEMPLATE_CONFIRMATION", "WAITING_SOLUTION_CONFIRMATION", "PREPARING_RESOURCES"] as const

const inconsistent = "Beautify Plan is missing or inconsistent"

/** The design that the user agrees on before the slides are drawn. */
export class BeautifyConfirmationService {
  readonly #options: ConfirmationServiceOptions
  readonly #now: () => string

  constructor(options: ConfirmationServiceOptions) {
    this.#options = options
    this.#now = options.now ?? (() => new Date().toISOString())
  }

  /** The project's plan, and the first one if there is none. */
  async prepare(seen: SeenProject): Promise<BeautifyPlan> {
    const { artifacts } = this.#options
    const project = await this.#requireProject(seen)
    const lock = await this.#requireLock(project)
    const stored = await artifacts.loadPlan(project)
    if (stored) return stored
    const plan = initialPlan(lock)
    await artifacts.savePlan(project, plan)
    return plan
  }

  async revise({ expectedPlanRevision, plan: edited, ...seen }: PlanRevision): Promise<BeautifyPlan> {
    const project = await this.#requireProject(seen)
    const stored = await this.#requirePlan(project)
    const plan = beautifyPlanSchema.parse(edited)
    const isNext = stored.revision === expectedPlanRevision && plan.revision === expectedPlanRevision + 1
    if (stored.status !== "draft" || plan.status !== "draft" || !isNext) {
      throw new Error("Beautify Plan revision is invalid")
    }
    await this.#options.artifacts.savePlan(project, plan, expectedPlanRevision)
    return plan
  }

  /** Confirming twice does no harm. */
  async confirm({ planRevision, ...seen }: SeenProject & { readonly planRevision: number }) {
    const { projects, artifacts } = this.#options
    const current = await projects.load(seen.projectId)
    const isRepeated = current?.status === "PREPARING_RESOURCES"
    const project = isRepeated ? current : await this.#requireProject(seen)
    const stored = await this.#requirePlan(project)
    if (stored.revision !== planRevision) throw new StaleRevision("Beautify Plan revision is stale")
    if (isRepeated) {
      if (stored.status !== "confirmed") throw new Error("Beautify confirmation is incomplete")
      return { project, plan: stored }
    }
    const plan = beautifyPlanSchema.parse({ ...stored, status: "confirmed" })
    // It may have been confirmed just before the application ended.
    if (stored.status === "draft") await artifacts.savePlan(project, plan, stored.revision)
    return { project: await this.#advance(project), plan }
  }

  #advance(project: ProjectSnapshot): Promise<ProjectSnapshot> {
    const move = { at: this.#now(), id: randomUUID, trigger: "user-confirmation" } as const
    return moveStored(this.#options.projects, project, confirmed, move)
  }

  async #requireProject(seen: SeenProject): Promise<ProjectSnapshot> {
    return requireSeenProject(await this.#options.projects.load(seen.projectId), seen, {
      workflowType: "beautify-pptx",
      isReady: ({ status }) => status === "WAITING_STRATEGY_CONFIRMATION",
      complaint: "Beautify Project is not waiting for confirmation",
    })
  }

  async #requireLock(project: ProjectSnapshot): Promise<BeautifyContentLock> {
    const lock = await this.#options.artifacts.loadLock(project)
    if (lock?.slideCount === project.pageCount) return lock
    throw new Error("Beautify content lock is missing or inconsistent")
  }

  async #requirePlan(project: ProjectSnapshot): Promise<BeautifyPlan> {
    const lock = await this.#requireLock(project)
    const plan = await this.#options.artifacts.loadPlan(project)
    if (plan?.contentDigest !== lock.contentDigest || plan.pageCount !== lock.slideCount) throw new Error(inconsistent)
    return plan
  }
}
