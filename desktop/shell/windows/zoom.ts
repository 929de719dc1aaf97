import type { HostWindow } from "../../host/Host.ts"
import { application } from "../application.ts"
import { getStore } from "../settings/getStore.ts"
import { PINCH_ZOOM_ENABLED_KEY } from "../settings/settingsKeys.ts"

export const minZoomLevel = 0.2
export const maxZoomLevel = 10

const steps = { in: 0.2, out: -0.2 }

export const clampZoom = (value: number): number => Math.min(Math.max(value, minZoomLevel), maxZoomLevel)

/** Sets the size of a window's page, 1 being the natural one. The page isn't told. */
export const setZoom = async (window: HostWindow | undefined, value: number): Promise<void> =>
  window?.setZoom(clampZoom(value))

/** Tells a window's page in which size it is shown. */
export const updateZoom = (window: HostWindow): void => window.send("zoom-factor-changed", window.zoom())

export const getPinchZoomEnabled = (): boolean => getStore().get(PINCH_ZOOM_ENABLED_KEY) === true

/** The windows whose pages the user can zoom by pinching. */
const pinchable = new WeakSet<HostWindow>()

/** Lets the user zoom a window's page with a gesture, if the settings allow it. */
export const wireZoom = (window: HostWindow): void => {
  if (getPinchZoomEnabled()) pinchable.add(window)
  window.on("zoom-gesture", (direction) => void zoomBy(window, steps[direction]))
}

/** Where pinching is off, a gesture brings the page back to its natural size. */
const zoomBy = async (window: HostWindow, step: number) => {
  // Rounded, or ten steps would not quite make two.
  const next = Math.round((window.zoom() + step) * 100) / 100
  await setZoom(window, pinchable.has(window) ? next : 1)
  updateZoom(window)
}

/** Remembers whether users can zoom by pinching, for all windows. */
export const setPinchZoomEnabled = async (enabled: boolean): Promise<void> => {
  getStore().set(PINCH_ZOOM_ENABLED_KEY, enabled)
  await Promise.all(
    application()
      .host.windows.all()
      .map((window) => letPinch(window, enabled)),
  )
}

const letPinch = async (window: HostWindow, enabled: boolean) => {
  if (enabled) pinchable.add(window)
  else pinchable.delete(window)
  window.send("pinch-zoom-enabled-changed", enabled)
  if (!enabled) await setZoom(window, 1)
  updateZoom(window)
}
