/*
 * The service takes a fill project through three commands: start plans, revisePlan replaces the
 * draft, and confirm writes the deck. Two records advance side by side, the project's status and
 * the workflow run with its completed steps, while library, plan, check, artifact and validation
 * are stored between them. Documents are saved before the step that made them is marked complete,
 * so recover can tell from both records how far the work got. Commands run through ProjectWork and
 * first compare what the caller saw with what is stored. Failures inside the guarded part lead the
 * project back to the files or to the plan.
 */
import type {
  NativeFillCheck,
  NativeFillPlan,
  NativeFillSlideLibrary,
  NativeFillWorkspace,
} from "@vantelo/contracts/nativeFill"
import { nativeFillPlanSchema, nativeFillWorkspaceSchema } from "@vantelo/contracts/nativeFill"
import type { ProjectSnapshot, ProjectStatus } from "@vantelo/contracts/project"
import type { ProjectSourceRecord } from "@vantelo/contracts/projectSource"
import { digestOf } from "../../lifecycle/generation/digest.ts"
import { type Move, moveStored } from "../../lifecycle/project/moveProject.ts"
import { presentProject } from "../../lifecycle/project/requireActiveProject.ts"
import { requireSeenProject, type SeenProject } from "../../lifecycle/project/requireSeenProject.ts"
import type { ProjectWork, Task } from "../../lifecycle/workflow/ProjectWork.ts"
import { knownFailure } from "../../lifecycle/workflow/VanteloWorkflowExecutionError.ts"
import type { LocalNativeFillArtifactStore } from "../../storage/documents/LocalNativeFillArtifactStore.ts"
import { isSameRecord } from "../../storage/documents/planRevision.ts"
import type { LocalProjectRecoveryPersistence } from "../../storage/LocalProjectRecoveryPersistence.ts"
import type { LocalStandardSourcePersistence } from "../../storage/sources/LocalStandardSourcePersistence.ts"
import { StaleRevision } from "../../storage/StaleRevision.ts"
import type { DazUrezidNativeFillAdapter } from "../native-edit/DazUrezidNativeFillAdapter.ts"
import { PlanBlocked } from "../PlanBlocked.ts"
import type { NativeFillRouteInput } from "./nativeFillRoute.ts"
import type { NativeFillWorkflowRun } from "./NativeFillWorkflowRun.ts"
import type { VanteloNativeFillAgent } from "./VanteloNativeFillAgent.ts"

export interface NativeFillServiceOptions {
  readonly projects: Pick<LocalProjectRecoveryPersistence, "load" | "saveState">
  readonly sources: Pick<LocalStandardSourcePersistence, "list">
  readonly artifacts: LocalNativeFillArtifactStore
  readonly dazUrezid: DazUrezidNativeFillAdapter
  readonly agent: Pick<VanteloNativeFillAgent, "understand" | "map">
  readonly workflow: NativeFillWorkflowRun
  readonly work: ProjectWork
  readonly eventId: () => string
  readonly now?: () => string
}

/**
 * The inherited part says which state of the project the caller acted on. The signal is joined
 * with the one by which ProjectWork stops the task.
 */
export interface NativeFillCommand extends SeenProject {
  readonly signal: AbortSignal
}

/**
 * The expected revision is the one being replaced, and the plan must carry the next number.
 */
export interface PlanRevision extends NativeFillCommand {
  readonly expectedPlanRevision: number
  readonly plan: NativeFillPlan
}

/**
 * Ties the user's consent to one revision, so that a plan changed in the meantime isn't written on
 * the strength of it.
 */
export interface PlanConfirmation extends NativeFillCommand {
  readonly planRevision: number
}

/** What is filled, and with what. */
interface Files {
  /**
   * The enabled primary PPTX. The materials are the enabled sources that aren't primary, and there
   * may be none until start asks for them.
   */
  readonly deck: ProjectSourceRecord
  readonly materials: readonly ProjectSourceRecord[]
}

/**
 * Work that breaks off in one of these goes back to the files, and work in the writing states
 * below goes back to the plan.
 */
const PLANNING: ReadonlySet<ProjectStatus> = new Set(["ANALYZING", "ANALYZING_TEMPLATE", "MAPPING_CONTENT"])
const WRITING: ReadonlySet<ProjectStatus> = new Set(["APPLYING_FILL_PLAN", "QUALITY_CHECKING"])

/**
 * Puts new content into a deck that the user has: plans it, asks the user, and writes it. Whatever goes wrong, the project
 * comes back to where its user can go on, to the files or to the plan, and a new try begins with what is stored.
 */
export class NativeFillService {
  readonly #options: NativeFillServiceOptions
  readonly #now: () => string

  constructor(options: NativeFillServiceOptions) {
    this.#options = options
    this.#now = options.now ?? (() => new Date().toISOString())
  }

  async load(projectId: string): Promise<NativeFillWorkspace> {
    const { sources, artifacts, workflow } = this.#options
    const project = await this.#load(projectId)
    // These don't depend on each other. The artifact store gets the project itself, which is why
    // that is loaded first.
    const [records, stored, run] = await Promise.all([
      sources.list(projectId),
      artifacts.load(project),
      workflow.load(projectId),
    ])
    // The written deck's record is kept out of the workspace. The other stored documents are
    // passed on under their own names.
    const { artifact: _artifact, ...documents } = stored
    return nativeFillWorkspaceSchema.parse({
      projectId,
      projectRevision: project.statusRevision,
      projectStatus: project.status,
      sources: records
        .filter(({ enabled }) => enabled)
        .map(({ id, name, kind, size, status, primary }) => ({
          ...{ id, name, kind, size, status },
          role: primary ? "native-design-source-deck" : "content-material",
        })),
      ...documents,
      activity: run?.activity ?? { state: "ready", warningCount: stored.check?.summary.warning ?? 0 },
      workflow: run?.workflow,
    })
  }

  /** Reads deck and documents, and has the agent plan. Answers when the plan waits for its user. */
  start({ signal, ...seen }: NativeFillCommand): Promise<NativeFillWorkspace> {
    const { projectId } = seen
    // The signal handed to the work fires when either the caller or ProjectWork stops it, and is
    // the one to pass on to the runtime and the agent.
    return this.#alone(projectId, "planning", signal, async (stopped) => {
      const { workflow } = this.#options
      // This and the two checks after it stand before the guarded part. When they refuse, neither
      // the project nor its last run is changed.
      const importing = await this.#requireIn("IMPORTING", seen)
      const files = await this.#files(importing)
      if (files.materials.length === 0) throw new Error("At least one content material is required")
      await this.#orBack(importing, stopped, async () => {
        const project = await this.#advance(importing, "ANALYZING", "ANALYZING_TEMPLATE")
        // Asked before this try's own run is started, so that the answer concerns earlier tries.
        await this.#forgetOtherPlans(project, files)
        await workflow.end(projectId)
        // Uses the project as it is after the two moves, so the run is recorded with the newer
        // revision.
        await workflow.start(routeInput(project, files))
        const library = await this.#readDeck(project, files, stopped)
        const mapping = await this.#advance(project, "MAPPING_CONTENT")
        const plan = await this.#plan(mapping, files, library, stopped)
        const check = await this.#check(mapping, files, plan, stopped)
        await workflow.complete(projectId, "check-plan", digestOf(check))
        // The run waits before the project does. If the application ends between the two, recover
        // finds MAPPING_CONTENT with a waiting run and makes the missing move.
        await workflow.waitForConfirmation(projectId, plan.revision, check.summary.warning)
        // The agent's session was bound to it meanwhile.
        await this.#advance(await this.#load(projectId), "WAITING_FILL_PLAN_CONFIRMATION")
      })
      return this.load(projectId)
    })
  }

  /** Takes what the user has changed in the plan. */
  revisePlan(command: PlanRevision): Promise<NativeFillWorkspace> {
    const { projectId, expectedPlanRevision, signal } = command
    return this.#alone(projectId, "exporting", signal, async (stopped) => {
      const project = await this.#requireIn("WAITING_FILL_PLAN_CONFIRMATION", command)
      const plan = nativeFillPlanSchema.parse(command.plan)
      // With expected revision 1, a draft numbered 2 is taken, while 1, 3 or a confirmed plan is
      // refused.
      if (plan.status !== "draft" || plan.revision !== expectedPlanRevision + 1) {
        throw new Error("Native fill Plan revision is invalid")
      }
      const files = await this.#files(project)
      // Stored before it is checked. If the check then fails, the new plan stays with the check of
      // the one before, and confirm refuses that pair until a further revision is checked.
      await this.#options.artifacts.savePlan(project, plan, expectedPlanRevision)
      const check = await this.#check(project, files, plan, stopped)
      await this.#askAgain(project, files, plan, check)
      return this.load(projectId)
    })
  }

  /** Writes the plan that the user agrees to into a copy of the deck. Answers when the new deck was looked through. */
  confirm({ planRevision, signal, ...seen }: PlanConfirmation): Promise<NativeFillWorkspace> {
    const { projectId } = seen
    return this.#alone(projectId, "exporting", signal, async (stopped) => {
      const { artifacts, workflow } = this.#options
      const project = await this.#requireIn("WAITING_FILL_PLAN_CONFIRMATION", seen)
      const files = await this.#files(project)
      const { plan, check } = await artifacts.load(project)
      // Both must match. Plan 2 with a check of plan 1 is refused, as nothing has looked at what
      // would be written.
      if (plan?.revision !== planRevision || check?.planRevision !== planRevision) {
        throw new StaleRevision("Native fill confirmation is stale")
      }
      // Stands outside the guarded part, so an open warning leaves the project waiting and the run
      // as it was.
      requireConfirmable(plan, check)
      await this.#orBack(project, stopped, async () => {
        // The last writing may have failed and taken the run with it. It has to wait for an answer
        // again before it can be given one.
        await this.#askAgain(project, files, plan, check)
        const confirmed: NativeFillPlan = { ...plan, status: "confirmed" }
        // Keeps its revision and changes its status. If the application ends before the move
        // below, the project still waits but holds a confirmed plan, which recovery turns into a
        // draft.
        await artifacts.savePlan(project, confirmed, planRevision)
        const facts = { pageCount: plan.slides.length }
        const applying = await this.#move(project, ["APPLYING_FILL_PLAN"], { trigger: "user-confirmation", facts })
        await workflow.confirm(projectId, planRevision, digestOf(confirmed))
        await this.#write(applying, files, confirmed, stopped)
        // Both moves follow the validation, so the status stays at APPLYING_FILL_PLAN while the
        // new deck is written and looked through.
        await this.#advance(applying, "QUALITY_CHECKING", "READY_FOR_REVIEW")
      })
      return this.load(projectId)
    })
  }

  /** Says that the application's end cuts the work short, before the engine's end can look like a failure of its own. */
  async pause(projectId: string): Promise<void> {
    const { work, workflow } = this.#options
    // Marks the run and doesn't stop the work. Without a task under way there is nothing to mark.
    if (work.isUnderWay(projectId, "planning", "exporting")) await workflow.abandon(projectId)
  }

  /**
   * Brings a project in order that was left in the middle when the application ended. What was done but for its last entry
   * is completed.
   */
  async recover(projectId: string): Promise<void> {
    const { work, workflow } = this.#options
    // Work of this very process isn't left over and must not be abandoned.
    if (work.isUnderWay(projectId, "planning", "exporting")) return
    const project = await this.#load(projectId)
    await workflow.abandon(projectId)
    // Read after the run was abandoned, so the cases below judge the state that this leaves.
    const state = (await workflow.load(projectId))?.activity.state
    const { status } = project
    // Everything but the project's last move was done, so the plan is offered and needn't be made
    // again.
    if (status === "MAPPING_CONTENT" && state === "waiting-user") {
      await this.#advance(project, "WAITING_FILL_PLAN_CONFIRMATION")
    } else if (WRITING.has(status) && state === "completed") {
      const way = ["QUALITY_CHECKING", "READY_FOR_REVIEW"] as const
      // From QUALITY_CHECKING the first entry is cut off and READY_FOR_REVIEW remains. From
      // APPLYING_FILL_PLAN both moves are made.
      await this.#advance(project, ...way.slice(status === "QUALITY_CHECKING" ? 1 : 0))
    } else await this.#leadBack(project, "The application ended meanwhile")
  }

  async #readDeck(project: ProjectSnapshot, { deck }: Files, signal: AbortSignal): Promise<NativeFillSlideLibrary> {
    const { dazUrezid, artifacts, workflow } = this.#options
    const library = await dazUrezid.analyzeNativeFill({ ...deckOf(project, deck), signal })
    // Saved before the step is completed, so a completed step has its library in the store. The
    // deck is read in every start, also when an earlier plan is taken over.
    await artifacts.saveLibrary(project, library)
    await workflow.complete(project.id, "analyze-template", digestOf(library))
    return library
  }

  /** The agent's plan, or the one that an earlier try has left. */
  async #plan(
    project: ProjectSnapshot,
    { materials }: Files,
    library: NativeFillSlideLibrary,
    signal: AbortSignal,
  ): Promise<NativeFillPlan> {
    const { agent, artifacts, workflow } = this.#options
    const { id } = project
    const onProgress = (completed: number, total: number) => workflow.saveProgress(id, { completed, total })
    const known = (await artifacts.load(project)).plan
    // A plan that is still here survived the comparison with earlier runs in start. The two agent
    // steps are marked complete without asking the agent, and the ids of the materials stand in
    // for the understanding, which isn't stored here.
    if (known) {
      await workflow.complete(id, "understand-content", digestOf(materials.map((material) => material.id)))
      await workflow.complete(id, "map-content", digestOf(known))
      return known
    }
    const understanding = await agent.understand({ project, materials, signal, onProgress })
    await workflow.complete(id, "understand-content", digestOf(understanding))
    const plan = nativeFillPlanSchema.parse(await agent.map({ project, library, understanding, signal, onProgress }))
    // Later numbers belong to the user's revisions, and the confirmed status to the user's
    // consent.
    if (plan.revision !== 0 || plan.status !== "draft") throw new Error("Agent returned an invalid initial fill Plan")
    // Looked up again because a plan may have been stored while the agent was at work. An equal
    // one is kept, and a different one ends the try, so that the stored plan and the returned one
    // can't diverge.
    const stored = (await artifacts.load(project)).plan
    if (!stored) await artifacts.savePlan(project, plan)
    else if (!isSameRecord(stored, plan)) throw new Error("Agent fill Plan capture is inconsistent")
    await workflow.complete(id, "map-content", digestOf(plan))
    return plan
  }

  async #check(
    project: ProjectSnapshot,
    { deck }: Files,
    plan: NativeFillPlan,
    signal?: AbortSignal,
  ): Promise<NativeFillCheck> {
    const check = await this.#options.dazUrezid.checkNativeFillPlan({ ...deckOf(project, deck), plan, signal })
    // Saved whatever it found. Errors and warnings don't throw here: they are shown to the user,
    // and confirm decides on them.
    await this.#options.artifacts.saveCheck(project, check)
    return check
  }

  async #write(project: ProjectSnapshot, { deck }: Files, plan: NativeFillPlan, signal: AbortSignal): Promise<void> {
    const { dazUrezid, artifacts, workflow } = this.#options
    const source = { ...deckOf(project, deck), signal }
    const artifact = await dazUrezid.applyNativeFillPlan({ ...source, plan, outputBaseName: project.name })
    // Recorded before the validation, so the steps completed so far tell that the deck was written
    // even if looking through it fails.
    await artifacts.saveArtifact(project, artifact)
    await workflow.complete(project.id, "apply-plan", digestOf(artifact))
    const validation = await dazUrezid.validateNativeFill(source)
    // Stored before its errors are acted on, so that the findings can still be loaded once the
    // writing is blocked. The step itself then stays open.
    await artifacts.saveValidation(project, validation)
    if (validation.summary.error > 0) throw new PlanBlocked("Native fill output validation is blocked")
    await workflow.complete(project.id, "validate-output", digestOf(validation))
  }

  /** Has the run wait for the user's answer to this plan, also after it has failed. */
  async #askAgain(project: ProjectSnapshot, files: Files, plan: NativeFillPlan, check: NativeFillCheck): Promise<void> {
    const { artifacts, workflow } = this.#options
    const { library } = await artifacts.load(project)
    // The four steps before the confirmation are given by digests of what is stored, so the run
    // can wait again without the deck being read or the agent being asked.
    await workflow.reopenConfirmation(routeInput(project, files), {
      "analyze-template": digestOf(library),
      "understand-content": digestOf(files.materials.map(({ id }) => id)),
      "map-content": digestOf(plan),
      "check-plan": digestOf(check),
    })
    await workflow.updateConfirmation(project.id, plan.revision, check.summary.warning)
  }

  async #forgetOtherPlans(project: ProjectSnapshot, files: Files): Promise<void> {
    const { artifacts, workflow } = this.#options
    // After a change of deck, for example, no earlier run matches, and the stored plan would speak
    // of slides that the new deck may not have.
    if (!(await workflow.hasPlannedWith(routeInput(project, files)))) await artifacts.removePlan(project)
  }

  async #files({ id }: ProjectSnapshot): Promise<Files> {
    const enabled = (await this.#options.sources.list(id)).filter((source) => source.enabled)
    // A primary source of another kind counts neither as the deck nor as material.
    const deck = enabled.find(({ primary, kind }) => primary && kind === "PPTX")
    if (!deck) throw new Error("Native fill requires a design source")
    return { deck, materials: enabled.filter(({ primary }) => !primary) }
  }

  async #load(projectId: string): Promise<ProjectSnapshot> {
    return presentProject(await this.#options.projects.load(projectId))
  }

  async #requireIn(status: ProjectStatus, seen: SeenProject): Promise<ProjectSnapshot> {
    return requireSeenProject(await this.#options.projects.load(seen.projectId), seen, {
      workflowType: "fill-native-pptx",
      isReady: (project) => project.status === status,
      complaint: `Native fill Project must be ${status}`,
    })
  }

  /**
   * Goes through the statuses in the given order. Go on with the snapshot that is returned, as the
   * one passed in is out of date afterwards.
   */
  #advance(project: ProjectSnapshot, ...statuses: readonly ProjectStatus[]): Promise<ProjectSnapshot> {
    return this.#move(project, statuses)
  }

  #move(
    previousProject: ProjectSnapshot,
    statuses: readonly ProjectStatus[],
    options: Pick<Move, "trigger" | "failure" | "facts"> = {},
  ): Promise<ProjectSnapshot> {
    // The id here is the function that makes event ids, not an id.
    const move = { at: this.#now(), id: this.#options.eventId, ...options }
    return moveStored(this.#options.projects, previousProject, statuses, move)
  }

  /** Does the work, and leads the project back to its user when that fails or is stopped. */
  async #orBack({ id, projectPath }: ProjectSnapshot, stopped: AbortSignal, work: () => Promise<void>): Promise<void> {
    const { workflow, projects } = this.#options
    try {
      await work()
    } catch (failure) {
      const { failureCode, message } = await knownFailure(failure, projectPath, "NATIVE_FILL_FAILED")
      // A stopped run ends without a failure, so no complaint is shown. An error while recording
      // this is dropped, because it would keep the project from being led back and hide the real
      // failure.
      await (stopped.aborted ? workflow.end(id) : workflow.fail(id, failureCode, message)).catch(() => {})
      // Loaded anew, since the work may have moved the project several times since the snapshot
      // that came in. A deleted project is left alone.
      const project = await projects.load(id)
      if (project && project.deletedAt === undefined) await this.#leadBack(project, message)
      // When the work was stopped, the caller gets the reason for the stop and not the error that
      // the interruption caused.
      stopped.throwIfAborted()
      throw failure
    }
  }

  /** By way of FAILED, so that the project's history tells of it. */
  async #leadBack(stopped: ProjectSnapshot, message: string): Promise<void> {
    const isAtWork = PLANNING.has(stopped.status) || WRITING.has(stopped.status)
    const failure = { task: "native-fill", command: "fixed-runtime", exitCode: null, message }
    // A project that isn't at work makes no detour through FAILED. One that is already FAILED,
    // because the application ended between the two moves, is led on from there.
    const project = isAtWork ? await this.#move(stopped, ["FAILED"], { failure }) : stopped
    const failedState = project.status === "FAILED" ? project.failure?.failedState : undefined
    // Failing in MAPPING_CONTENT leads to IMPORTING, and failing in APPLYING_FILL_PLAN to
    // WAITING_FILL_PLAN_CONFIRMATION. Without a failed state there is no goal and the project
    // stays where it is.
    const goal = failedState && (PLANNING.has(failedState) ? "IMPORTING" : "WAITING_FILL_PLAN_CONFIRMATION")
    await this.#reopenPlan(goal ? await this.#advance(project, goal) : project)
  }

  /** A plan that was confirmed and not carried out can be changed again. */
  async #reopenPlan(project: ProjectSnapshot): Promise<void> {
    if (project.status !== "WAITING_FILL_PLAN_CONFIRMATION") return
    const { artifacts } = this.#options
    const { plan, check } = await artifacts.load(project)
    if (plan?.status !== "confirmed") return
    // A confirmed plan 0 becomes draft 1. The new number makes a confirmation of the old one
    // stale.
    const draft: NativeFillPlan = { ...plan, status: "draft", revision: plan.revision + 1 }
    await artifacts.savePlan(project, draft, plan.revision)
    // It says the same, so its check does too.
    if (check) await artifacts.saveCheck(project, { ...check, planRevision: draft.revision })
  }

  #alone<Result>(
    projectId: string,
    task: Task,
    signal: AbortSignal,
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    // Either signal stops the work: the caller's own or the one that ProjectWork gives to the
    // task.
    return this.#options.work.alone(projectId, task, (stopped) => work(AbortSignal.any([signal, stopped])))
  }
}

/**
 * Both records have a projectPath. The project's is passed on as it is, and the source's becomes
 * the path of the deck within the project.
 */
const deckOf = (project: ProjectSnapshot, { projectPath: sourceRelativePath }: ProjectSourceRecord) => {
  const { id, projectPath, dazUrezidVersion } = project
  return { project: { id, projectPath, dazUrezidVersion }, sourceRelativePath }
}

/**
 * Describes what a run was started with. Start compares it with earlier runs to decide whether a
 * stored plan may be used again.
 */
const routeInput = (project: ProjectSnapshot, { deck, materials }: Files): NativeFillRouteInput => ({
  projectId: project.id,
  projectRevision: project.statusRevision,
  sourceDeckId: deck.id,
  contentMaterialIds: materials.map(({ id }) => id),
  runtimeVersion: project.dazUrezidVersion,
})

const requireConfirmable = (plan: NativeFillPlan, { summary, findings }: NativeFillCheck) => {
  // A plan that is already confirmed is refused as well, so it can't be carried out twice from
  // here.
  if (plan.status !== "draft" || summary.error > 0) throw new PlanBlocked("Native fill Plan has blocking errors")
  // Accepting a code covers all findings with that code. With text_capacity accepted, two such
  // warnings pass, and the first warning with another code is named in the refusal.
  const open = findings.find(({ level, code }) => level === "warning" && !plan.acceptedWarningCodes.includes(code))
  if (open) throw new PlanBlocked(`Native fill warning requires acceptance: ${open.code}`)
}
