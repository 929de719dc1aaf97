/*
 * Connects the channels on which pages ask about or change their window to the functions that do
 * it. Requests go through "handle", which answers, and links through "listen", which doesn't. Both
 * check the caller first and pass its window as first argument, so a page can't name another
 * window. A refused request throws, while a refused message is dropped silently.
 */
import type { HostWindow } from "../../host/Host.ts"
import { setBackgroundColor } from "./backgroundColor.ts"
import { openExternalURL, openLocalFileURL } from "./links.ts"
import { getWindowID } from "./mainWindows.ts"
import { setForceFocus } from "./setForceFocus.ts"
import { handle, listen } from "./trustedChannels.ts"
import { getPinchZoomEnabled, setPinchZoomEnabled } from "./zoom.ts"

/** What a page may ask of its own window. */
export const registerWindowChannels = (): void => {
  handle("get-window-id", requireWindowID)
  handle("get-window-focused", (window) => window.isFocused())
  handle("get-window-fullscreen", (window) => window.state() === "fullscreen")
  handle("set-window-focus", (window) => window.focus())
  handle("show-window", (window) => window.show())
  handle("get-zoom-factor", (window) => window.zoom())
  handle("set-zoom-factor", (window, factor: number) => window.setZoom(factor))
  handle("get-pinch-zoom-enabled", getPinchZoomEnabled)
  // The calling window is ignored because the setting applies to all windows.
  handle("set-pinch-zoom-enabled", (_window, enabled: boolean) => setPinchZoomEnabled(enabled))
  handle("set-force-focus", (window, enabled: boolean) => setForceFocus(window, enabled))
  handle("set-background-color", (_window, color: string) => setBackgroundColor(color))
  listen("open-external", (_window, url: string) => openExternalURL(url))
  listen("open-local-file", (_window, url: string) => openLocalFileURL(url))
}

/**
 * Turns a missing id into a failed request, so a page never receives undefined as its id.
 */
const requireWindowID = (window: HostWindow): string => {
  const id = getWindowID(window)
  if (id === undefined) throw new Error("Window ID not found")
  return id
}
