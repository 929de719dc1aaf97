import { nativeFillChannels } from "@vantelo/contracts/nativeFill"
import type { NativeFillSourceRole } from "@vantelo/contracts/nativeFill"
import type { HostWindow } from "../../host/Host.ts"
import { type Answers, answering, type ReportFailure } from "../channels/answering.ts"
import type { VanteloDesktopWorkspaceService } from "./VanteloDesktopWorkspaceService.ts"

// The filled deck leaves the application as every other export does.
const { nativeFillSaveAs: _saveAs, ...channels } = nativeFillChannels

/** `pickSources` asks the user for files of a role, and answers none when the user doesn't want any. */
export const createVanteloNativeFillIpcHandlers = (
  workspaces: VanteloDesktopWorkspaceService,
  pickSources: (window: HostWindow, role: NativeFillSourceRole) => Promise<readonly string[]>,
  report: ReportFailure,
): Answers<typeof channels> => {
  const answer = answering(report)
  return {
    nativeFillLoad: answer(channels.nativeFillLoad, "loadNativeFill", async ({ projectId }) => ({
      nativeFill: await workspaces.loadNativeFill(projectId),
    })),
    nativeFillPictures: answer(channels.nativeFillPictures, "loadNativeFillPictures", async ({ projectId }) => ({
      pictures: await workspaces.loadNativeFillPictures(projectId),
    })),
    nativeFillImport: answer(channels.nativeFillImport, "importNativeFillSources", async (request, window) => {
      const paths = await pickSources(window, request.role)
      const imported = paths.length > 0
      return {
        nativeFill: imported
          ? await workspaces.importNativeFillSources(request, paths)
          : await workspaces.loadNativeFill(request.projectId),
      }
    }),
    nativeFillRemoveSource: answer(channels.nativeFillRemoveSource, "removeNativeFillSource", async (request) => ({
      nativeFill: await workspaces.removeNativeFillSource(request),
    })),
    nativeFillStart: answer(channels.nativeFillStart, "startNativeFill", async (request) => ({
      nativeFill: await workspaces.startNativeFill(request),
    })),
    nativeFillRevise: answer(channels.nativeFillRevise, "reviseNativeFillPlan", async (request) => ({
      nativeFill: await workspaces.reviseNativeFillPlan(request),
    })),
    nativeFillConfirm: answer(channels.nativeFillConfirm, "confirmNativeFillPlan", async (request) => ({
      nativeFill: await workspaces.confirmNativeFillPlan(request),
    })),
  }
}
