import type { HostWindow } from "../../../host/Host.ts"
import { application } from "../../application.ts"
import { exportDebugLogs } from "../../logs/export/exportDebugLogs.ts"
import { write } from "../../logs/runLog.ts"
import { nativeT, type TextParameters } from "../../texts/nativeT.ts"
import { relaunchApplication, sensitiveValues } from "../recoveryHandlers.ts"
import type { UnresponsiveSampler } from "./createUnresponsiveSampler.ts"

/** What went wrong, as the keys of the texts name it. */
export type RecoveryCause = "loadFailed" | "terminated" | "unresponsive"

const labels = {
  relaunch: "desktop.recovery.action.relaunch",
  "export-logs": "desktop.recovery.action.exportLogs",
  "keep-waiting": "desktop.recovery.action.keepWaiting",
  quit: "desktop.recovery.action.quit",
} as const

type RecoveryAction = keyof typeof labels

/** The first is the default, the last is what closing the dialog means. */
const choices = {
  loadFailed: ["relaunch", "export-logs", "quit"],
  terminated: ["relaunch", "export-logs", "quit"],
  unresponsive: ["relaunch", "export-logs", "keep-waiting"],
} as const satisfies Record<RecoveryCause, readonly RecoveryAction[]>

/**
 * Offers the user ways out of a window that doesn't work, one dialog at a time: what goes wrong while one is open is not
 * asked about.
 */
export const createRecoveryDialog = (window: HostWindow, sampler: UnresponsiveSampler) => {
  let isOpen = false

  const ask = async (cause: RecoveryCause, parameters?: TextParameters): Promise<RecoveryAction | undefined> => {
    const actions = choices[cause]
    const chosen = await application().host.dialogs.message(window, {
      type: "warning",
      message: nativeT(`desktop.recovery.${cause}`),
      detail: nativeT(`desktop.recovery.${cause}.detail`, parameters),
      buttons: actions.map((action) => nativeT(labels[action])),
      defaultId: 0,
      cancelId: actions.length - 1,
    })
    // Its dialog closes with the window, which was no choice.
    return window.isDestroyed() ? undefined : actions[chosen]
  }

  const exportLogs = async (cause: RecoveryCause) => {
    const wasSampling = sampler.stopAndFlush()
    try {
      await exportDebugLogs(await sensitiveValues())
    } catch (error) {
      write("main", "failed to export debug logs", { error }, "error")
    }
    if (cause === "unresponsive" && wasSampling) sampler.start()
  }

  const leave = (action: RecoveryAction | undefined) => {
    if (action === "relaunch" || action === "quit") sampler.stopAndFlush()
    if (action === "relaunch") relaunchApplication()
    if (action === "quit") application().host.app.quit()
  }

  return async (cause: RecoveryCause, parameters?: TextParameters): Promise<void> => {
    if (isOpen || window.isDestroyed()) return
    isOpen = true
    try {
      let action = await ask(cause, parameters)
      while (action === "export-logs" && !window.isDestroyed()) {
        await exportLogs(cause)
        action = await ask(cause, parameters)
      }
      leave(action)
    } catch (error) {
      write("window", "failed to show recovery dialog", { cause, error }, "error")
    } finally {
      isOpen = false
    }
  }
}
