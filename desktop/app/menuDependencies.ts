import { write } from "../shell/logs/runLog.ts"
import type { MenuDependencies } from "../shell/menu/createMenu.ts"
import type { UpdaterController } from "../shell/updater/createUpdaterController.ts"
import { showUpdaterDialog } from "../shell/updater/showUpdaterDialog.ts"
import { getLastFocusedWindow } from "../shell/windows/mainWindows.ts"
import { relaunchApplication } from "../shell/windows/recoveryHandlers.ts"
import { openMainWindow } from "./openMainWindows.ts"

/** What entries of the menu do, whoever shows them. */
export const menuDependencies = (updater: UpdaterController): MenuDependencies => {
  const report = (error: unknown) => write("main", "an entry of the menu failed", { error }, "error")
  return {
    trigger: (command) => getLastFocusedWindow()?.send("menu-command", command),
    openWindow: () => void openMainWindow().catch(report),
    checkForUpdates: () => void showUpdaterDialog(updater).catch(report),
    relaunch: relaunchApplication,
  }
}
