import { fileURLToPath } from "node:url"
import type { HostWindow } from "../../host/Host.ts"
import { application } from "../application.ts"
import { write } from "../logs/runLog.ts"

const externalProtocols = new Set(["http:", "https:", "mailto:"])

/** The address in its normal form, if it is one that other programs may be asked to open. */
export const resolveExternalURL = (value: string): string | undefined => {
  const url = URL.parse(value)
  return url && externalProtocols.has(url.protocol) ? url.href : undefined
}

/** The path that a `file:` address of this machine stands for. */
export const resolveLocalFilePath = (value: string): string | undefined => {
  const url = URL.parse(value)
  if (url?.protocol !== "file:" || url.host !== "") return undefined
  try {
    return fileURLToPath(url)
  } catch {
    return undefined
  }
}

/** Opens a web page or a new mail in the user's own program. Never fails: what can't be opened is logged. */
export const openExternalURL = (value: string): void => {
  const url = resolveExternalURL(value)
  if (url === undefined) return write("window", "blocked external target", { url: value }, "warn")
  application()
    .host.desktop.openUrl(url)
    .catch((error: unknown) => write("window", "failed to open external target", { url, error }, "error"))
}

/** Opens a file with the user's own program for it. Never fails: what can't be opened is logged. */
export const openLocalFileURL = (value: string): void => {
  const path = resolveLocalFilePath(value)
  if (path === undefined) return write("window", "blocked local file target", { url: value }, "warn")
  const report = (error: unknown) => {
    if (error !== "") write("window", "failed to open local file", { path, error }, "error")
  }
  application().host.desktop.openPath(path).then(report, report)
}

/** A window stays on its page: where a link leads away, the user's own program opens it. */
export const wireNavigationPolicy = (window: HostWindow): void => void window.on("leave-attempt", openExternalURL)
