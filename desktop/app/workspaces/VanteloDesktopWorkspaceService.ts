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
import { type ProjectFinder, requireActiveProject } from "../../lifecycle/project/requireActiveProject.ts"
import type { ProjectWork } from "../../lifecycle/workflow/ProjectWork.ts"
import { fillPictures } from "./fillPictures.ts"
import { requirePart } from "./requirePart.ts"
import type {
  BeautifyService,
  CalibrationService,
  Command,
  NativeFillServices,
  OnRevision,
  QuickGenerationService,
  StandardServices,
} from "./WorkflowServices.ts"

export interface Workflows {
  readonly standard?: StandardServices | undefined
  readonly quick?: QuickGenerationService | undefined
  readonly nativeFill?: NativeFillServices | undefined
  readonly beautify?: BeautifyService | undefined
  readonly calibration?: CalibrationService | undefined
}

/**
 * Leads from the pages of a project to its workflows: makes sure that the project is there, and so is the service that
 * the page needs. It remembers nothing.
 */
export class VanteloDesktopWorkspaceService {
  readonly #projects: ProjectFinder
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
    request: OnRevision,
    sourcePaths: readonly string[],
  ): Promise<StandardWorkflowCommandResult> {
    return (await this.#standard(request.projectId)).sources.import({ ...request, sourcePaths })
  }

  async analyzeStandardSources(request: OnRevision): Promise<StandardWorkflowCommandResult> {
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
    return { projectRevision: project.statusRevision }
  }

  /** The last confirmation starts the pages. It stands even if they can't start; then the page offers to start them. */
  async confirmStandardStage(request: ConfirmStandardStageRequest): Promise<StandardWorkflowCommandResult> {
    const { project } = await (await this.#confirmation(request.projectId)).confirm(request)
    if (request.payload.stage !== "final") return { projectRevision: project.statusRevision }
    const { projectRevision } = await this.#quick().startStandard(asSeen(project))
    return { projectRevision }
  }

  async regenerateStandardOutline(request: OnRevision): Promise<StandardWorkflowCommandResult> {
    const { projectRevision } = await (await this.#confirmation(request.projectId)).regenerateOutline(request)
    return { projectRevision }
  }

  async loadQuickGeneration(projectId: string): Promise<QuickGenerationWorkspace> {
    await this.#requireProject(projectId)
    return this.#quick().load(projectId)
  }

  /** A standard project has told everything before: of its request only the revision counts. */
  async startQuickGeneration(request: StartQuickGenerationRequest): Promise<QuickGenerationWorkspace> {
    const { workflowType } = await this.#requireProject(request.projectId)
    const { projectId, projectRevision } = request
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
    if (this.#work.isUnderWay(projectId, "planning")) await this.#work.stopAgent(projectId)
  }

  async loadNativeFill(projectId: string): Promise<NativeFillWorkspace> {
    return (await this.#nativeFill(projectId)).workspace.load(projectId)
  }

  async loadNativeFillPictures(projectId: string): Promise<FillSlidePicture[]> {
    const { projectPath } = await this.#requireProject(projectId)
    return fillPictures(projectPath)
  }

  async importNativeFillSources(
    { role, ...request }: Command<"nativeFillImport">,
    sourcePaths: readonly string[],
  ): Promise<NativeFillWorkspace> {
    const { sources, workspace } = await this.#nativeFill(request.projectId)
    const command = { ...request, sourcePaths }
    if (role === "native-design-source-deck") await sources.importDesignSource(command)
    else await sources.importContentMaterials(command)
    return workspace.load(request.projectId)
  }

  async removeNativeFillSource(request: Command<"nativeFillRemoveSource">): Promise<NativeFillWorkspace> {
    const { sources, workspace } = await this.#nativeFill(request.projectId)
    await sources.remove(request)
    return workspace.load(request.projectId)
  }

  async startNativeFill(request: Command<"nativeFillStart">): Promise<NativeFillWorkspace> {
    return (await this.#nativeFill(request.projectId)).workspace.start(uncancelled(request))
  }

  async reviseNativeFillPlan(request: Command<"nativeFillRevise">): Promise<NativeFillWorkspace> {
    return (await this.#nativeFill(request.projectId)).workspace.revisePlan(uncancelled(request))
  }

  async confirmNativeFillPlan(request: Command<"nativeFillConfirm">): Promise<NativeFillWorkspace> {
    return (await this.#nativeFill(request.projectId)).workspace.confirm(uncancelled(request))
  }

  /** It looks after its projects itself, as calibration does. */
  get beautify(): BeautifyService {
    return requirePart(this.#workflows.beautify, "Beautify PPTX runtime is unavailable")
  }

  get calibration(): CalibrationService {
    return requirePart(this.#workflows.calibration, "Calibration is unavailable")
  }

  #requireProject(projectId: string): Promise<ProjectSnapshot> {
    return requireActiveProject(this.#projects, projectId)
  }

  async #standard(projectId: string): Promise<StandardServices> {
    await this.#requireProject(projectId)
    return requirePart(this.#workflows.standard, "Standard workflow is unavailable")
  }

  async #analysis(projectId: string) {
    return requirePart((await this.#standard(projectId)).analysis, "Source parser runtime is unavailable")
  }

  async #confirmation(projectId: string) {
    return requirePart((await this.#standard(projectId)).confirmation, "DAZ Urezid runtime is unavailable")
  }

  #quick(): QuickGenerationService {
    return requirePart(this.#workflows.quick, "Quick Generate workflow is unavailable")
  }

  async #nativeFill(projectId: string): Promise<NativeFillServices> {
    await this.#requireProject(projectId)
    return requirePart(this.#workflows.nativeFill, "Native fill runtime is unavailable")
  }
}

const asSeen = ({ id, statusRevision }: ProjectSnapshot): OnRevision => ({
  projectId: id,
  projectRevision: statusRevision,
})

/** No page can cancel these. */
const uncancelled = <Request>(request: Request) => ({ ...request, signal: new AbortController().signal })
