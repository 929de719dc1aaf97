import type { Emitter } from "../Emitter.ts"
import type { ConsoleMessage, WindowEvents } from "../port/HostWindow.ts"
import type { DevToolsSession } from "./DevTools.ts"
import { toPageAddress } from "./pageAddress.ts"

const levels: Readonly<Record<string, ConsoleMessage["level"]>> = {
  debug: "debug",
  verbose: "debug",
  warning: "warning",
  error: "error",
  assert: "error",
}

/** Passes on what the page's scripts write, what they throw, and what the browser has to say about the page. */
export const followConsole = (
  session: DevToolsSession,
  events: Emitter<WindowEvents>,
  isBridge: (context: number | undefined) => boolean,
): void => {
  const report = (type: string, message: string, line = 0, source = "") =>
    events.emit("console", { level: levels[type] ?? "info", message, line, source: toPageAddress(source) })

  session.on("Runtime.consoleAPICalled", ({ type, args, stackTrace }) => {
    const message = args.map((value) => value.value ?? value.description ?? value.type).join(" ")
    const origin = stackTrace?.callFrames[0]
    report(type, message, origin?.lineNumber, origin?.url)
  })
  session.on("Runtime.exceptionThrown", ({ exceptionDetails }) => {
    const { exception, text, lineNumber, url, executionContextId } = exceptionDetails
    const message = exception?.description ?? text
    if (isBridge(executionContextId)) events.emit("bridge-failed", new Error(message))
    else report("error", message, lineNumber, url)
  })
  session.on("Log.entryAdded", ({ entry }) => report(entry.level, entry.text, entry.lineNumber, entry.url))
}
