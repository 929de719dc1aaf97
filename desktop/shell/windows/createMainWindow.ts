import { randomUUID } from "node:crypto"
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

/**
 * Opens a window with the application's pages in it, where the one of this id was last. The bridge is the text of the
 * script that gives pages their way to the application.
 */
export const createMainWindow = async (bridge: string, id: string = randomUUID()): Promise<HostWindow> => {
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
