/*
 * Connects the beautify channels with the beautify service, and wraps each workspace it returns as
 * `beautify`. The service is read from `workspaces` anew for each request and not when the
 * handlers are made, so a missing runtime fails the request and not the start of the application.
 * Only the import needs the window, to ask for a deck.
 */
import { beautifyChannels as channels } from "@vantelo/contracts/beautify"
import type { HostWindow } from "../../host/Host.ts"
import { type Answers, answering, type ReportFailure } from "../channels/answering.ts"
import type { VanteloDesktopWorkspaceService } from "./VanteloDesktopWorkspaceService.ts"

/** `pickSource` asks the user for a deck, and answers none when the user doesn't want one. */
export const createVanteloBeautifyIpcHandlers = (
  workspaces: VanteloDesktopWorkspaceService,
  pickSource: (window: HostWindow) => Promise<readonly string[]>,
  report: ReportFailure,
): Answers<typeof channels> => {
  // No mapping of failures to codes is given here, as the template handlers do.
  const answer = answering(report)
  // In the import, the service is read before `pickSource` is called: without a runtime the
  // request fails before the user is asked for a deck. If the user picks none, the empty list
  // still goes to the service.
  return {
    beautifyLoad: answer(channels.beautifyLoad, "loadBeautify", async ({ projectId }) => ({
      beautify: await workspaces.beautify.loadBeautify(projectId),
    })),
    beautifyImport: answer(channels.beautifyImport, "importBeautifySource", async (request, window) => ({
      beautify: await workspaces.beautify.importBeautifySource(request, await pickSource(window)),
    })),
    beautifyAnalyze: answer(channels.beautifyAnalyze, "analyzeBeautify", async (request) => ({
      beautify: await workspaces.beautify.analyzeBeautify(request),
    })),
    beautifyRevise: answer(channels.beautifyRevise, "reviseBeautifyPlan", async (request) => ({
      beautify: await workspaces.beautify.reviseBeautifyPlan(request),
    })),
    beautifyConfirm: answer(channels.beautifyConfirm, "confirmBeautifyPlan", async (request) => ({
      beautify: await workspaces.beautify.confirmBeautifyPlan(request),
    })),
    beautifyStart: answer(channels.beautifyStart, "startBeautify", async (request) => ({
      beautify: await workspaces.beautify.startBeautify(request),
    })),
    beautifyStop: answer(channels.beautifyStop, "stopBeautify", async ({ projectId }) => ({
      beautify: await workspaces.beautify.stopBeautify(projectId),
    })),
  }
}
