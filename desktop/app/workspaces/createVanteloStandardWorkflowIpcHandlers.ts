import { standardWorkflowChannels as channels } from "@vantelo/contracts/standardWorkflow"
import type { HostWindow } from "../../host/Host.ts"
import { type Answers, answering, type ReportFailure } from "../channels/answering.ts"
import type { VanteloDesktopWorkspaceService } from "./VanteloDesktopWorkspaceService.ts"

/** `pickSources` asks the user for files, and answers none when the user doesn't want any. */
export const createVanteloStandardWorkflowIpcHandlers = (
  workspaces: VanteloDesktopWorkspaceService,
  pickSources: (window: HostWindow) => Promise<readonly string[]>,
  report: ReportFailure,
): Answers<typeof channels> => {
  const answer = answering(report)
  return {
    standardLoad: answer(channels.standardLoad, "loadStandardWorkflow", async ({ projectId }) => ({
      standard: await workspaces.loadStandardWorkflow(projectId),
    })),
    standardImport: answer(channels.standardImport, "importStandardSources", async (request, window) => {
      const paths = await pickSources(window)
      if (paths.length === 0) return { result: { projectRevision: request.projectRevision, importedCount: 0 } }
      return { result: await workspaces.importStandardSources(request, paths) }
    }),
    standardAnalyze: answer(channels.standardAnalyze, "analyzeStandardSources", async (request) => ({
      result: await workspaces.analyzeStandardSources(request),
    })),
    standardRemoveSource: answer(channels.standardRemoveSource, "removeStandardSource", async (request) => ({
      result: await workspaces.removeStandardSource(request),
    })),
    standardRetrySource: answer(channels.standardRetrySource, "retryStandardSource", async (request) => ({
      result: await workspaces.retryStandardSource(request),
    })),
    standardSaveOutline: answer(channels.standardSaveOutline, "saveStandardOutline", async (request) => ({
      result: await workspaces.saveStandardOutline(request),
    })),
    standardConfirm: answer(channels.standardConfirm, "confirmStandardStage", async (request) => ({
      result: await workspaces.confirmStandardStage(request),
    })),
    standardRegenerateOutline: answer(
      channels.standardRegenerateOutline,
      "regenerateStandardOutline",
      async (request) => ({
        result: await workspaces.regenerateStandardOutline(request),
      }),
    ),
  }
}
