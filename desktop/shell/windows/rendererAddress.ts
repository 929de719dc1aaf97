import { join } from "node:path"
import type { HostWindow, PagePermission } from "../../host/Host.ts"

export const rendererProtocol = "qz"
export const rendererHost = "renderer"

/** Here lie the built pages. */
export const rendererRoot = join(import.meta.dirname, "../../../renderer/dist")

/** What the pages may do without asking. Nothing else is ever granted. */
export const rendererPermissions: readonly PagePermission[] = ["clipboard-sanitized-write", "notifications"]

/** Whether an address is one of the pages' own. */
export const isRendererUrl = (value: string): boolean => {
  const url = URL.parse(value)
  return url?.protocol === `${rendererProtocol}:` && url.host === rendererHost
}

/** Shows one of the pages, such as "index.html". */
export const loadWindow = (window: HostWindow, page: string): void =>
  void window.load(`${rendererProtocol}://${rendererHost}/${page}`)
