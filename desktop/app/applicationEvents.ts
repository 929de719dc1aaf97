import type { Host } from "../host/Host.ts"
import { getLogger } from "../shell/logs/initLogging.ts"
import { write } from "../shell/logs/runLog.ts"
import { getLastFocusedWindow, setAppQuitting } from "../shell/windows/mainWindows.ts"

/** Answers what happens to the application as a whole, from another start of it to its end. */
export const registerApplicationEvents = ({ app }: Host): void => {
  app.on("second-instance", () => {
    const window = getLastFocusedWindow()
    window?.show()
    window?.focus()
  })
  app.on("child-process-gone", (details) => {
    write("utility", "child process gone", details, "error")
    void recordLoss("app.child-process-gone", details.type)
  })
  app.on("render-process-gone", (window, details) => {
    write("window", "app render process gone", { url: window.url(), details }, "error")
    void recordLoss("app.render-process-gone", details.reason)
  })
  app.on("windows-lost", (details) =>
    write("window", "windows lost", details, details.reason === "clean-exit" ? "info" : "error"),
  )
  for (const signal of ["SIGINT", "SIGTERM"] as const) process.on(signal, () => app.quit())
}

/** Hardly ever needed, and too heavy to load before the windows. */
const recordLoss = async (operation: string, code: string) =>
  (await import("./telemetry.ts")).recordLoss(operation, code)

/**
 * Has the application end in order, whatever ends it: the last window, a signal, a restart. The end waits for `stop`.
 * Answers a function that tells whether the end has begun.
 */
export const beforeQuitting = ({ app }: Host, stop: () => Promise<void>): (() => boolean) => {
  let state: "running" | "stopping" | "stopped" = "running"
  app.on("before-quit", async (attempt) => {
    setAppQuitting()
    if (state === "stopped") return
    attempt.hold()
    if (state === "stopping") return
    state = "stopping"
    await stop().catch((error: unknown) => getLogger()?.error("failed to stop sidecars before quit", { error }))
    state = "stopped"
    app.quit()
  })
  return () => state !== "running"
}
