/*
 * Listens to the events by which a window reports trouble, and answers each with a log entry.
 * Hangs also start the sampler, which a crash or a recovery stops; failed loads, crashes and hangs
 * also open a dialog. The dialog gets the same sampler, so both work on one episode. Console lines
 * and bridge errors are only logged.
 */
import type { HostWindow } from "../../../host/Host.ts"
import { write } from "../../logs/runLog.ts"
import { nativeT } from "../../texts/nativeT.ts"
import { safeWindowURL } from "../mainWindows.ts"
import { reportUnresponsiveEpisode } from "../recoveryHandlers.ts"
import { createRecoveryDialog } from "./createRecoveryDialog.ts"
import { createUnresponsiveSampler } from "./createUnresponsiveSampler.ts"

/** Another load took its place, or the user stopped it. */
const aborted = -3

/** Logs what goes wrong with the page of a window, and helps its user out. */
export const wireWindowRecovery = (window: HostWindow, name: string): void => {
  const sampler = createUnresponsiveSampler(window, name, { onEpisode: reportUnresponsiveEpisode })
  const showDialog = createRecoveryDialog(window, sampler)
  // Details are spread last, so a key such as "window" in them would replace the common one.
  const log = (message: string, details?: object) =>
    write("window", message, { window: name, currentURL: safeWindowURL(window), ...details }, "error")

  window.on("load-failed", ({ code, description, url, isMainFrame }) => {
    log("renderer load failed", {
      event: code === aborted ? "did-fail-provisional-load" : "did-fail-load",
      errorCode: code,
      errorDescription: description,
      validatedURL: url,
      isMainFrame,
    })
    // Comes after logging, so subframe failures and aborted loads still leave a trace.
    if (!isMainFrame || code === aborted) return
    void showDialog("loadFailed", { window: name, url, code, description })
  })
  window.on("gone", (details) => {
    // Ends a running episode first, as a crashed page has no more call stacks to give.
    sampler.stopAndFlush()
    log("renderer process gone", { details })
    // The default replaces only undefined; an exit code of 0 is shown as 0.
    const { reason, exitCode = nativeT("desktop.recovery.unknown") } = details
    void showDialog("terminated", { window: name, reason, code: exitCode })
  })
  window.on("unresponsive", () => {
    log("renderer unresponsive")
    sampler.start()
    void showDialog("unresponsive")
  })
  window.on("responsive", () => {
    log("renderer responsive")
    sampler.stopAndFlush()
  })
  window.on("console", ({ level, message, line, source }) => {
    // Only lines that mention a terminal in their text or source pass, in whatever case.
    if (!/terminal/i.test(`${message}\n${source}`)) return
    write("pty", "console", { window: name, level, message, line, sourceId: source })
  })
  window.on("bridge-failed", (error) => {
    write("preload", "preload error", { window: name, preloadPath: "bridge.js", error }, "error")
  })
}
