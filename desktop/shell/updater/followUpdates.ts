import { write } from "../logs/runLog.ts"
import type { UpdaterController } from "./createUpdaterController.ts"
import { offerUpdate } from "./showUpdaterDialog.ts"

const interval = 10 * 60 * 1000

/** Looks for updates from now on, and offers each version once: only a Mac has a menu in which users could ask for it. */
export const followUpdates = (updater: UpdaterController): void => {
  let offered: string | undefined
  updater.subscribe((state) => {
    if (state.status !== "ready" || state.version === offered) return
    offered = state.version
    offerUpdate(updater, offered).catch((error: unknown) =>
      write("updater", "the update could not be installed", { error }, "error"),
    )
  })
  void updater.start()
  setInterval(() => void updater.check(), interval).unref()
}
