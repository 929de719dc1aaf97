import { application } from "../shell/application.ts"
import { write } from "../shell/logs/runLog.ts"
import { getLastFocusedWindow } from "../shell/windows/mainWindows.ts"

const DEEP_LINK_SCHEME = "vantelo"

/** What came since a page last asked. */
let pending: readonly string[] = []

/** Answers the links once: to the first page that asks. */
export const consumeInitialDeepLinks = (): readonly string[] => {
  const links = pending
  pending = []
  return links
}

const emitDeepLinks = (links: readonly string[]) => {
  if (links.length === 0) return
  pending = [...pending, ...links]
  getLastFocusedWindow()?.send("deep-link", links)
}

/** Lets other programs open the application with an address of its own. */
export const registerDeepLinks = (): void => {
  const { app } = application().host
  app.on("second-instance", (commandLine) => {
    const links = commandLine.filter((argument) => argument.startsWith(`${DEEP_LINK_SCHEME}://`))
    if (links.length > 0) write("main", "deep link received via second-instance", { links })
    emitDeepLinks(links)
  })
  app.on("open-url", (link) => {
    write("main", "deep link received via open-url", { link })
    emitDeepLinks([link])
  })
  app
    .registerScheme(DEEP_LINK_SCHEME)
    .catch((error: unknown) => write("main", "failed to register the scheme of deep links", { error }, "warn"))
}
