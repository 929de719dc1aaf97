import { quickGenerationChannels as channels } from "@vantelo/contracts/quickGeneration"
import { type Answers, answering, type ReportFailure } from "../channels/answering.ts"
import type { VanteloDesktopWorkspaceService } from "./VanteloDesktopWorkspaceService.ts"

export const createVanteloQuickGenerationIpcHandlers = (
  workspaces: VanteloDesktopWorkspaceService,
  report: ReportFailure,
): Answers<typeof channels> => {
  const answer = answering(report)
  return {
    quickLoad: answer(channels.quickLoad, "loadQuickGeneration", async ({ projectId }) => ({
      quick: await workspaces.loadQuickGeneration(projectId),
    })),
    quickStart: answer(channels.quickStart, "startQuickGeneration", async (request) => ({
      quick: await workspaces.startQuickGeneration(request),
    })),
    quickStop: answer(channels.quickStop, "stopQuickGeneration", async ({ projectId }) => ({
      quick: await workspaces.stopQuickGeneration(projectId),
    })),
  }
}
