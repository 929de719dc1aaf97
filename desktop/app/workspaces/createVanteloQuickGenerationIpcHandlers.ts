import { quickGenerationChannels as channels, type QuickGenerationWorkspace } from "@vantelo/contracts/quickGeneration"
import { type Answers, answering, type ReportFailure } from "../channels/answering.ts"
import type { VanteloDesktopWorkspaceService } from "./VanteloDesktopWorkspaceService.ts"

export const createVanteloQuickGenerationIpcHandlers = (
  workspaces: VanteloDesktopWorkspaceService,
  findUnreachableModel: () => Promise<string | undefined>,
  report: ReportFailure,
): Answers<typeof channels> => {
  const answer = answering(report)

  const load = async (projectId: string): Promise<QuickGenerationWorkspace> => {
    const quick = await workspaces.loadQuickGeneration(projectId)
    if (!waitsForModel(quick.activity)) return quick
    const unreachableModel = await findUnreachableModel()
    return unreachableModel === undefined ? quick : { ...quick, activity: { ...quick.activity, unreachableModel } }
  }

  return {
    quickLoad: answer(channels.quickLoad, "loadQuickGeneration", async ({ projectId }) => ({
      quick: await load(projectId),
    })),
    quickStart: answer(channels.quickStart, "startQuickGeneration", async (request) => ({
      quick: await workspaces.startQuickGeneration(request),
    })),
    quickStop: answer(channels.quickStop, "stopQuickGeneration", async ({ projectId }) => ({
      quick: await workspaces.stopQuickGeneration(projectId),
    })),
  }
}

/** Also for its first words: where packets get lost, the engine itself notices nothing for long. */
const waitsForModel = ({ state, completedToolCalls }: QuickGenerationWorkspace["activity"]) =>
  state === "waiting-model" || (state === "running" && completedToolCalls === 0)
