import type { HostWindow } from "../../host/Host.ts"

/** Tells a window's page when it begins or ceases to fill the screen. */
export const wireFullscreen = (window: HostWindow): void => {
  let wasFull = window.state() === "fullscreen"
  window.on("state", (state) => {
    const isFull = state === "fullscreen"
    if (isFull !== wasFull) window.send("window-fullscreen-changed", isFull)
    wasFull = isFull
  })
}
