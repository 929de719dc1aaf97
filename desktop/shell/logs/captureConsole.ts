import type { HostWindow } from "../../host/Host.ts"
import { write } from "./runLog.ts"

/** Keeps what the scripts of a window's pages write to their console, in `renderer.log`. */
export const captureConsole = (window: HostWindow, name: string): void => {
  window.on("console", ({ level, message, source, line }) =>
    write(
      "renderer",
      message,
      { window: name, at: source ? `${source}:${line}` : undefined },
      level === "warning" ? "warn" : level,
    ),
  )
}
