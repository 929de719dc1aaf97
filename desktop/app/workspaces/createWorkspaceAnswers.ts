import { planningChannels } from "@vantelo/contracts/planWorkflow"
import type { VANTELO_WORKSPACE_IPC } from "@vantelo/contracts/workspaceChannels"
import type { VanteloRuntimeDiagnostics } from "../../runtime/diagnostics/createVanteloRuntimeDiagnostics.ts"
import { type Answers, answering, type ReportFailure } from "../channels/answering.ts"
import { createVanteloExportIpcHandlers } from "../exports/createVanteloExportIpcHandlers.ts"
import type { ProjectExports } from "../exports/ProjectExports.ts"
import {
  pickBeautifySource,
  pickExportDestination,
  pickNativeFillSources,
  pickStandardSources,
} from "../pickedFiles/workflowDialogs.ts"
import { createVanteloBeautifyIpcHandlers } from "./createVanteloBeautifyIpcHandlers.ts"
import { createVanteloCalibrationIpcHandlers } from "./createVanteloCalibrationIpcHandlers.ts"
import { createVanteloNativeFillIpcHandlers } from "./createVanteloNativeFillIpcHandlers.ts"
import { createVanteloQuickGenerationIpcHandlers } from "./createVanteloQuickGenerationIpcHandlers.ts"
import { createVanteloStandardWorkflowIpcHandlers } from "./createVanteloStandardWorkflowIpcHandlers.ts"
import { createVanteloWorkspaceIpcHandlers } from "./createVanteloWorkspaceIpcHandlers.ts"
import type { VanteloDesktopWorkspaceService } from "./VanteloDesktopWorkspaceService.ts"

export interface WorkspaceServices {
  readonly workspaces: VanteloDesktopWorkspaceService
  readonly exports: ProjectExports
  readonly diagnostics: VanteloRuntimeDiagnostics
  /** The address of the chosen model, while nobody answers there. */
  readonly findUnreachableModel: () => Promise<string | undefined>
}

/** Answers whatever the pages of a project ask. */
export const createWorkspaceAnswers = (
  { workspaces, exports, diagnostics, findUnreachableModel }: WorkspaceServices,
  report: ReportFailure,
): Answers<typeof VANTELO_WORKSPACE_IPC> => ({
  ...createVanteloCalibrationIpcHandlers(workspaces, report),
  ...createVanteloExportIpcHandlers(exports, pickExportDestination, report),
  ...createVanteloStandardWorkflowIpcHandlers(workspaces, pickStandardSources, report),
  ...createVanteloQuickGenerationIpcHandlers(workspaces, findUnreachableModel, report),
  planningStop: answering(report)(planningChannels.planningStop, "stopPlanning", async ({ projectId }) => {
    await workspaces.stopPlanning(projectId)
    return {}
  }),
  ...createVanteloNativeFillIpcHandlers(workspaces, pickNativeFillSources, report),
  ...createVanteloBeautifyIpcHandlers(workspaces, pickBeautifySource, report),
  ...createVanteloWorkspaceIpcHandlers(diagnostics, report),
})
