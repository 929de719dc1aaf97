import { join } from "node:path"
import type { Host } from "../host/Host.ts"
import { application } from "../shell/application.ts"
import { write } from "../shell/logs/runLog.ts"
import { followUpdates } from "../shell/updater/followUpdates.ts"
import { setupAutoUpdater } from "../shell/updater/setupAutoUpdater.ts"
import { setSensitiveValues } from "../shell/windows/recoveryHandlers.ts"
import { registerIpcHandlers } from "./channels/registerIpcHandlers.ts"
import { registerDeepLinks } from "./deepLinks.ts"
import { createDesktopDraftStore, type DesktopDraftStore } from "./drafts/createDesktopDraftStore.ts"
import { type Engine, engineSecrets } from "./engineServer.ts"
import { openWslServers } from "./openWslServers.ts"
import type { VanteloModelSettingsService } from "./modelSettings/createVanteloModelSettingsService.ts"
import {
  createPickedFileAuthorizations,
  type PickedFileAuthorizations,
} from "./pickedFiles/createPickedFileAuthorizations.ts"

/** From here on, pages get answers. Services can take the files that users pick there. */
export const servePages = (engine: Engine, modelSettings: VanteloModelSettingsService): PickedFileAuthorizations => {
  const { host, userData } = application()
  const drafts = createDesktopDraftStore(join(userData, "drafts.sqlite"), reportDrafts)
  keepDrafts(host, drafts)
  setSensitiveValues(async () => [...engineSecrets(), ...(await modelSettings.sensitiveValues())])
  registerDeepLinks()
  const pickedFiles = createPickedFileAuthorizations()
  const updater = setupAutoUpdater()
  registerIpcHandlers({ engine, drafts, pickedFiles, updater })
  openWslServers(engine)
  // The start has enough to do, and is over when the engine has started.
  void engine
    .connection()
    .catch(() => {})
    .then(() => followUpdates(updater))
  return pickedFiles
}

const reportDrafts = (error: unknown) => write("main", "drafts could not be saved", { error }, "error")

/** Nothing that a page has handed over may be lost with the application's end. */
const keepDrafts = ({ app }: Host, drafts: DesktopDraftStore) => {
  const attempt = (save: () => void) => () => {
    try {
      save()
    } catch (error) {
      reportDrafts(error)
    }
  }
  app.on("before-quit", attempt(drafts.flush))
  app.on("session-end", attempt(drafts.flush))
  app.on("will-quit", attempt(drafts.close))
}
