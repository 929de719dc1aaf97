import { createSignal, onSettled } from "solid-js"
import type { VanteloProjectContext } from "@vantelo/contracts/projectChannels"
import type { VanteloProjectWorkspaceView } from "@vantelo/contracts/workspaceView"
import type { VanteloProjects } from "../bridge/VanteloBridge.ts"
import { dataOf } from "../pages/shared/answers.ts"
import { isWorkspaceView, type VanteloView } from "./navigation.ts"
import type { ChosenTemplate, CreationWorkflow } from "./projects/creationRoutes.ts"

/** What a new project starts as when nobody has chosen a workflow yet. */
export const DEFAULT_PROJECT_CREATION_WORKFLOW: CreationWorkflow = "quick-generate"

interface Creation {
  readonly workflow: CreationWorkflow
  readonly template?: ChosenTemplate
}

const workflowOf: Readonly<Partial<Record<VanteloProjectWorkspaceView, CreationWorkflow>>> = {
  "standard-workflow": "generate-pptx",
  "quick-generate": "quick-generate",
  "native-fill": "fill-native-pptx",
  beautify: "beautify-pptx",
}

/** Where people are in the window, and the rules by which they get elsewhere. */
export const createNavigation = (projects: VanteloProjects) => {
  const [view, setView] = createSignal<VanteloView>("home")
  const [active, setActive] = createSignal<VanteloProjectContext>()
  const [creation, setCreation] = createSignal<Creation>({ workflow: DEFAULT_PROJECT_CREATION_WORKFLOW })
  const [restoring, setRestoring] = createSignal(true)
  const [serviceError, setServiceError] = createSignal(false)
  const [unsafe, setUnsafe] = createSignal(false)
  const [lateProjects, setLateProjects] = createSignal(0)

  /** Counts the ways that people have taken; an answer to an earlier one comes too late. */
  let ways = 0
  const isLate = (way: number) => way !== ways

  const applyProject = (context: VanteloProjectContext) => {
    ways++
    setUnsafe(false)
    setActive(context)
    setServiceError(false)
    setView(context.workspace)
  }

  /** The main process holds a project as open that nobody waits for any more. */
  const settleLateProject = (context: VanteloProjectContext) => {
    setLateProjects((count) => count + 1)
    if (active()) return
    if (view() === "home" || view() === "new") void dataOf(projects.leaveWorkspace())
    else setActive(context)
  }

  const arrival = () => {
    const way = ways
    return (context: VanteloProjectContext) => (isLate(way) ? settleLateProject(context) : applyProject(context))
  }

  let leaving: Promise<boolean> | undefined
  const clearActiveWorkspace = async () => {
    if (unsafe()) return false
    const left = await dataOf(projects.leaveWorkspace())
    setServiceError(!left)
    if (left) setActive(undefined)
    return left !== undefined
  }
  /** Leaves the open project, if there is one. A second click waits for the first. */
  const leave = async () => {
    if (!active()) return true
    leaving ??= clearActiveWorkspace().finally(() => (leaving = undefined))
    return leaving
  }

  const leaveToHome = async () => {
    const way = view() === "home" && !active() ? ways : ++ways
    if ((await leave()) && !isLate(way)) setView("home")
  }

  const beginCreate = async (workflow: CreationWorkflow, template?: ChosenTemplate) => {
    const way = view() === "new" ? ways : ++ways
    if (!(await leave()) || isLate(way)) return
    setCreation({ workflow, ...(template && { template }) })
    setView("new")
  }

  const openWorkspace = async (next: VanteloProjectWorkspaceView) => {
    if (unsafe()) return
    const project = active()?.project
    const workflow = workflowOf[next]
    if (!project && workflow) return beginCreate(workflow)
    const way = ++ways
    if (!project) return void setView(next)
    const context = await dataOf(projects.setWorkspace(project.id, next))
    if (!context) setServiceError(true)
    else if (!isLate(way)) applyProject(context)
  }

  const navigate = async (next: VanteloView) => {
    if (unsafe() && next !== view()) return
    if (next === "home") return leaveToHome()
    if (next === "new") return beginCreate(DEFAULT_PROJECT_CREATION_WORKFLOW)
    if (isWorkspaceView(next)) return openWorkspace(next)
    ways++
    setView(next)
  }

  const restore = async (open: (context: VanteloProjectContext) => void) => {
    const answer = await dataOf(projects.recent())
    setRestoring(false)
    if (!answer) setServiceError(true)
    else if (answer.recent) open(answer.recent)
  }
  onSettled(() => void restore(arrival()))

  return {
    view,
    /** The project that is open. It stays so while templates or settings are shown. */
    active,
    creation,
    /** Whether it is still unknown which project was open last. */
    restoring,
    /** Whether the last request about a project failed. */
    serviceError,
    /** Whether an edit may not be stored yet: then nothing leads away from it. */
    unsafe,
    setUnsafe,
    /** Grows with each project that was opened or made after people had gone elsewhere: lists may lack it. */
    lateProjects,
    navigate,
    openWorkspace,
    leaveToHome,
    beginCreate,
    /**
     * Gives the screen that is shown now the way to open a project. Projects take time to open: if people have gone
     * elsewhere meanwhile, they stay there.
     */
    arrival,
  }
}

export type Navigation = ReturnType<typeof createNavigation>
