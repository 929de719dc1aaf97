/*
 * Passes what the pages of a project ask for to the service of the matching workflow. Most methods
 * go through a private helper that first checks the project and then demands the service, so a bad
 * project is noticed before a missing runtime. Commands usually answer with a new revision or with
 * the workspace as it is after the command. Beautify and calibration are handed out whole, without
 * a check of the project here. The class holds just its three collaborators, so calls share no
 * state within it.
 */
import type { ChannelRequest } from "@vantelo/contracts/channel"
import type { FillSlidePicture } from "@vantelo/contracts/fillPictures"
import type { NativeFillWorkspace } from "@vantelo/contracts/nativeFill"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { QuickGenerationWorkspace, StartQuickGenerationRequest } from "@vantelo/contracts/quickGeneration"
import type {
  ConfirmStandardStageRequest,
  RetryStandardSourceRequest,
  SaveStandardOutlineRequest,
  StandardWorkflowCommandResult,
  StandardWorkflowWorkspace,
} from "@vantelo/contracts/standardWorkflow"
import type { VANTELO_WORKSPACE_IPC } from "@vantelo/contracts/workspaceChannels"
import type { VanteloCalibrationWorkspaceService } from "../../calibration/workspace/VanteloCalibrationWorkspaceService.ts"
import type { QuickGenerationWorkflowService } from "../../lifecycle/generation/QuickGenerationWorkflowService.ts"
import { type ProjectFinder, requireActiveProject } from "../../lifecycle/project/requireActiveProject.ts"
import type { SeenProject } from "../../lifecycle/project/requireSeenProject.ts"
import type { ProjectWork } from "../../lifecycle/workflow/ProjectWork.ts"
import type { VanteloDesktopBeautifyService } from "../../workflows/beautify/VanteloDesktopBeautifyService.ts"
import type { createNativeFill } from "../createNativeFill.ts"
import type { createStandardWorkflow } from "../createStandardWorkflow.ts"
import { fillPictures } from "./fillPictures.ts"
import { requirePart } from "./requirePart.ts"

/**
 * Taken from what the builder returns, so a change there shows up here as a type error. Its
 * `analysis` and `confirmation` may be missing even when the rest is there.
 */
type StandardServices = ReturnType<typeof createStandardWorkflow>["services"]
type NativeFillServices = NonNullable<ReturnType<typeof createNativeFill>>

/** Each is there only if the application could build it. */
export interface Workflows {
  readonly standard?: StandardServices | undefined
  readonly quick?: QuickGenerationWorkflowService | undefined
  readonly nativeFill?: NativeFillServices | undefined
  readonly beautify?: VanteloDesktopBeautifyService | undefined
  readonly calibration?: VanteloCalibrationWorkspaceService | undefined
}

/** What a page asks for, without the version. */
type Command<Key extends keyof typeof VANTELO_WORKSPACE_IPC> = Omit<
  ChannelRequest<(typeof VANTELO_WORKSPACE_IPC)[Key]>,
  "schemaVersion"
>

/**
 * Leads from the pages of a project to its workflows: makes sure that the project is there, and so is the service that
 * the page needs. It remembers nothing.
 */
export class VanteloDesktopWorkspaceService {
  readonly #projects: ProjectFinder
  /**
   * Needed for `stopPlanning` alone.
   */
  readonly #work: Pick<ProjectWork, "isUnderWay" | "stopAgent">
  readonly #workflows: Workflows

  constructor(projects: ProjectFinder, work: Pick<ProjectWork, "isUnderWay" | "stopAgent">, workflows: Workflows) {
    this.#projects = projects
    this.#work = work
    this.#workflows = workflows
  }

  async loadStandardWorkflow(projectId: string): Promise<StandardWorkflowWorkspace> {
    return (await this.#standard(projectId)).workspace.load(projectId)
  }

  async importStandardSources(
    request: SeenProject,
    sourcePaths: readonly string[],
  ): Promise<StandardWorkflowCommandResult> {
    // The paths are given apart from the request and are put in last, so they win over a field of
    // the same name.
    return (await this.#standard(request.projectId)).sources.import({ ...request, sourcePaths })
  }

  async analyzeStandardSources(request: SeenProject): Promise<StandardWorkflowCommandResult> {
    // Analysis and retry need the parser, which loading, importing and removing don't; without it
    // just these two fail.
    return (await this.#analysis(request.projectId)).analyze(request)
  }

  async removeStandardSource(request: RetryStandardSourceRequest): Promise<StandardWorkflowCommandResult> {
    return (await this.#standard(request.projectId)).sources.remove(request)
  }

  async retryStandardSource(request: RetryStandardSourceRequest): Promise<StandardWorkflowCommandResult> {
    return (await this.#analysis(request.projectId)).retry(request)
  }

  async saveStandardOutline(request: SaveStandardOutlineRequest): Promise<StandardWorkflowCommandResult> {
    const { project } = await (await this.#standard(request.projectId)).outline.save(request)
    // The project's `statusRevision` goes back under the name `projectRevision`, which is also the
    // name that requests use.
    return { projectRevision: project.statusRevision }
  }

  /** The last confirmation starts the pages. It stands even if they can't start; then the page offers to start them. */
  async confirmStandardStage(request: ConfirmStandardStageRequest): Promise<StandardWorkflowCommandResult> {
    const { project } = await (await this.#confirmation(request.projectId)).confirm(request)
    // Stages before the final one end here and start nothing.
    if (request.payload.stage !== "final") return { projectRevision: project.statusRevision }
    // Takes the revision from the confirmed project and not from the request. If the request
    // carried 4 and the confirmation returned the project at 5, the pages start on 5; with 4 they
    // would start from an outdated view.
    const { projectRevision } = await this.#quick().startStandard(asSeen(project))
    return { projectRevision }
  }

  async regenerateStandardOutline(request: SeenProject): Promise<StandardWorkflowCommandResult> {
    // The revision comes ready from the service here, while `confirm` returns a whole project.
    const { projectRevision } = await (await this.#confirmation(request.projectId)).regenerateOutline(request)
    return { projectRevision }
  }

  async loadQuickGeneration(projectId: string): Promise<QuickGenerationWorkspace> {
    // `#quick` knows nothing of projects, so the check has to be made here first.
    await this.#requireProject(projectId)
    return this.#quick().load(projectId)
  }

  /** A standard project has told everything before: of its request only the revision counts. */
  async startQuickGeneration(request: StartQuickGenerationRequest): Promise<QuickGenerationWorkspace> {
    const { workflowType } = await this.#requireProject(request.projectId)
    const { projectId, projectRevision } = request
    // The workflow type of the found project decides, not the request. For "generate-pptx" the
    // other fields of the request are dropped, and for other types the request goes on whole.
    return workflowType === "generate-pptx"
      ? this.#quick().startStandard({ projectId, projectRevision })
      : this.#quick().start(request)
  }

  async stopQuickGeneration(projectId: string): Promise<QuickGenerationWorkspace> {
    await this.#requireProject(projectId)
    return this.#quick().stop(projectId)
  }

  /** Whatever its workflow: the documents, the story, or a plan for a deck. */
  async stopPlanning(projectId: string): Promise<void> {
    await this.#requireProject(projectId)
    // Stops the agent only while planning is under way. If the project is busy with something
    // else, that work goes on and the call ends without an error.
    if (this.#work.isUnderWay(projectId, "planning")) await this.#work.stopAgent(projectId)
  }

  async loadNativeFill(projectId: string): Promise<NativeFillWorkspace> {
    return (await this.#nativeFill(projectId)).workspace.load(projectId)
  }

  async loadNativeFillPictures(projectId: string): Promise<FillSlidePicture[]> {
    const { projectPath } = await this.#requireProject(projectId)
    // Needs just the project's folder, so pictures can be had even when the native fill runtime is
    // missing.
    return fillPictures(projectPath)
  }

  async importNativeFillSources(
    { role, ...request }: Command<"nativeFillImport">,
    sourcePaths: readonly string[],
  ): Promise<NativeFillWorkspace> {
    // `role` has been split off from the request: it chooses the import below and isn't passed on.
    const { sources, workspace } = await this.#nativeFill(request.projectId)
    const command = { ...request, sourcePaths }
    // Any role other than the design source counts as content material.
    if (role === "native-design-source-deck") await sources.importDesignSource(command)
    else await sources.importContentMaterials(command)
    // What the imports return is not used; the page gets the workspace loaded afterwards, with the
    // import in place.
    return workspace.load(request.projectId)
  }

  async removeNativeFillSource(request: Command<"nativeFillRemoveSource">): Promise<NativeFillWorkspace> {
    const { sources, workspace } = await this.#nativeFill(request.projectId)
    await sources.remove(request)
    return workspace.load(request.projectId)
  }

  async startNativeFill(request: Command<"nativeFillStart">): Promise<NativeFillWorkspace> {
    // The service asks for a signal. This one never fires, since nobody keeps its controller.
    return (await this.#nativeFill(request.projectId)).workspace.start(uncancelled(request))
  }

  async reviseNativeFillPlan(request: Command<"nativeFillRevise">): Promise<NativeFillWorkspace> {
    return (await this.#nativeFill(request.projectId)).workspace.revisePlan(uncancelled(request))
  }

  async confirmNativeFillPlan(request: Command<"nativeFillConfirm">): Promise<NativeFillWorkspace> {
    return (await this.#nativeFill(request.projectId)).workspace.confirm(uncancelled(request))
  }

  /** It looks after its projects itself, as calibration does. */
  get beautify(): VanteloDesktopBeautifyService {
    // Throws as soon as it is read if the part is missing, before a method of it can be called.
    return requirePart(this.#workflows.beautify, "Beautify PPTX runtime is unavailable")
  }

  get calibration(): VanteloCalibrationWorkspaceService {
    return requirePart(this.#workflows.calibration, "Calibration is unavailable")
  }

  #requireProject(projectId: string): Promise<ProjectSnapshot> {
    return requireActiveProject(this.#projects, projectId)
  }

  async #standard(projectId: string): Promise<StandardServices> {
    // The order decides which failure is heard: with a bad project and no standard workflow, it is
    // the one about the project.
    await this.#requireProject(projectId)
    return requirePart(this.#workflows.standard, "Standard workflow is unavailable")
  }

  async #analysis(projectId: string) {
    // Two demands in a row, each with its own message: first the standard workflow, then the
    // parser inside it.
    return requirePart((await this.#standard(projectId)).analysis, "Source parser runtime is unavailable")
  }

  async #confirmation(projectId: string) {
    return requirePart((await this.#standard(projectId)).confirmation, "DAZ Urezid runtime is unavailable")
  }

  #quick(): QuickGenerationWorkflowService {
    // The one helper without a project id. Whoever calls it must have checked the project before,
    // as `confirmStandardStage` does through `#confirmation`.
    return requirePart(this.#workflows.quick, "Quick Generate workflow is unavailable")
  }

  async #nativeFill(projectId: string): Promise<NativeFillServices> {
    await this.#requireProject(projectId)
    return requirePart(this.#workflows.nativeFill, "Native fill runtime is unavailable")
  }
}

/**
 * Renames the fields of a stored project to those of a request, so that a command can follow on
 * the revision just reached.
 */
const asSeen = ({ id, statusRevision }: ProjectSnapshot): SeenProject => ({
  projectId: id,
  projectRevision: statusRevision,
})

/** No page can cancel these. */
const uncancelled = <Request>(request: Request) => ({ ...request, signal: new AbortController().signal })
