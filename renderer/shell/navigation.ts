import type { WorkflowType } from "@vantelo/contracts/project"
import {
  isVanteloWorkspaceAvailable,
  VANTELO_PROJECT_WORKSPACE_VALUES,
  type VanteloProjectWorkspaceView,
} from "@vantelo/contracts/workspaceView"
import type { TranslationKey } from "../localisation/VanteloTranslator.ts"

/** What the window shows. */
export type VanteloView = "home" | "open-project" | "new" | "templates" | "settings" | VanteloProjectWorkspaceView

/** A view that people can go to, and its name. */
export interface VanteloDestination {
  readonly view: VanteloView
  readonly labelKey: TranslationKey
  readonly descriptionKey?: TranslationKey
}

interface WorkspaceDestination extends VanteloDestination {
  readonly view: VanteloProjectWorkspaceView
  readonly descriptionKey: TranslationKey
}

export const VANTELO_PRIMARY_NAVIGATION: readonly VanteloDestination[] = [
  { view: "home", labelKey: "shell.nav.projects" },
  { view: "templates", labelKey: "shell.nav.templates" },
]

export const VANTELO_SECONDARY_NAVIGATION: readonly VanteloDestination[] = [
  { view: "settings", labelKey: "shell.nav.settings" },
]

export const VANTELO_CREATE_DESTINATION: VanteloDestination = { view: "new", labelKey: "shell.sidebar.new" }

export const VANTELO_ACTION_DESTINATIONS: readonly VanteloDestination[] = [
  { view: "open-project", labelKey: "shell.action.openProject" },
]

/** The pages of projects, in the order of their tabs. */
export const VANTELO_WORKSPACES: readonly WorkspaceDestination[] = [
  {
    view: "beautify",
    labelKey: "shell.workspace.beautify.title",
    descriptionKey: "shell.workspace.beautify.description",
  },
  {
    view: "native-fill",
    labelKey: "shell.workspace.nativeFill.title",
    descriptionKey: "shell.workspace.nativeFill.description",
  },
  {
    view: "standard-workflow",
    labelKey: "shell.workspace.standard.title",
    descriptionKey: "shell.workspace.standard.description",
  },
  {
    view: "quick-generate",
    labelKey: "shell.workspace.quick.title",
    descriptionKey: "shell.workspace.quick.description",
  },
  {
    view: "calibration",
    labelKey: "shell.workspace.calibration.title",
    descriptionKey: "shell.workspace.calibration.description",
  },
]

const destinations = [
  VANTELO_CREATE_DESTINATION,
  ...VANTELO_PRIMARY_NAVIGATION,
  ...VANTELO_SECONDARY_NAVIGATION,
  ...VANTELO_ACTION_DESTINATIONS,
  ...VANTELO_WORKSPACES,
]

export const findVanteloDestination = (view: VanteloView): VanteloDestination | undefined =>
  destinations.find((destination) => destination.view === view)

export const vanteloWorkspacesForWorkflow = (workflowType: WorkflowType): readonly WorkspaceDestination[] =>
  VANTELO_WORKSPACES.filter(({ view }) => isVanteloWorkspaceAvailable(workflowType, view))

export const isWorkspaceView = (view: VanteloView): view is VanteloProjectWorkspaceView =>
  VANTELO_PROJECT_WORKSPACE_VALUES.some((workspace) => workspace === view)
