import { randomUUID } from "node:crypto"
import { readFileSync } from "node:fs"
import { join } from "node:path"
import type { HostWindow } from "../../host/Host.ts"
import { application } from "../application.ts"
import { captureConsole } from "../logs/captureConsole.ts"
import { windowBackgroundColor } from "./backgroundColor.ts"
import { createWindowStateKeeper } from "./createWindowStateKeeper.ts"
import { wireNavigationPolicy } from "./links.ts"
import { registerWindow } from "./mainWindows.ts"
import { wireWindowRecovery } from "./recovery/wireWindowRecovery.ts"
import { loadWindow } from "./rendererAddress.ts"
import { wireFullscreen } from "./wireFullscreen.ts"
import { wireZoom } from "./zoom.ts"

const bridge = readFileSync(join(import.meta.dirname, "bridge.js"), "utf8")

/** Opens a window with the application's pages in it, where the one of this id was last. */
export const createMainWindow = async (id: string = randomUUID()): Promise<HostWindow> => {
  const keeper = createWindowStateKeeper(id)
  const window = await application().host.windows.open({
    title: "Vantelo",
    backgroundColor: windowBackgroundColor(),
    bridge,
    ...keeper.last,
  })
  wireWindowRecovery(window, id)
  captureConsole(window, id)
  wireNavigationPolicy(window)
  keeper.manage(window)
  registerWindow(window, id)
  wireFullscreen(window)
  wireZoom(window)
  loadWindow(window, "index.html")
  return window
}
