import { readFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as pause } from "node:timers/promises"
import type { HostWindow } from "../host/Host.ts"
import { createMainWindow } from "../shell/windows/createMainWindow.ts"
import { restoreMainWindows } from "../shell/windows/mainWindows.ts"
import { setUnresponsiveObserver, type UnresponsiveEpisode } from "../shell/windows/recoveryHandlers.ts"
import { startupMetrics } from "./startupMetrics.ts"
import { telemetry } from "./telemetry.ts"

/** A page that takes longer isn't waited for. */
const patience = 30_000

/** Opens the window of this id, or a new one. */
export const openMainWindow = (id?: string): Promise<HostWindow> =>
  createMainWindow(readFileSync(join(import.meta.dirname, "../dist/bridge.js"), "utf8"), id)

/** Opens the windows of the last run. Resolves when the first of them shows its page, which ends the start. */
export const openMainWindows = async (): Promise<void> => {
  setUnresponsiveObserver(recordEpisode)
  const loads: Promise<void>[] = []
  await restoreMainWindows(async (id) => {
    const window = await openMainWindow(id)
    loads.push(loaded(window))
    return window
  })
  startupMetrics.mark("windows-restored")
  await Promise.race([...loads, pause(patience, undefined, { ref: false })])
  startupMetrics.mark("renderer-ready")
  startupMetrics.emit()
}

const loaded = (window: HostWindow) => new Promise<void>((resolve) => window.once("loaded", resolve))

const recordEpisode = ({ window, durationMs }: UnresponsiveEpisode) =>
  telemetry.record({
    operation: "app.renderer-unresponsive",
    stage: window,
    durationMs,
    result: "failure",
    recoverable: true,
  })
