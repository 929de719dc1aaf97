import type { Host } from "../host/Host.ts"
import { getLogger } from "../shell/logs/initLogging.ts"
import { write } from "../shell/logs/runLog.ts"
import { relaunchApplication } from "../shell/windows/recoveryHandlers.ts"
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

/** In seconds. What kills the windows of an application that has only just started would do so again. */
const leastAge = 60

interface Return {
  readonly startAgain: () => void
  readonly tell: () => Promise<void>
  /** For how many seconds the application has run. */
  readonly age: () => number
}

const ways: Return = {
  startAgain: relaunchApplication,
  tell: async () => (await import("./startFailure.ts")).tellLostWindows(),
  age: () => process.uptime(),
}

/** Has the application come back when the browser has died that shows its windows, or says at least what happened. */
export const returnWhenLost = (
  { app }: Host,
  isQuitting: () => boolean,
  { startAgain, tell, age }: Return = ways,
): void => {
  app.on("windows-lost", ({ reason }) => {
    if (isQuitting() || reason === "clean-exit") return
    if (age() >= leastAge) startAgain()
    else void tell()
  })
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
