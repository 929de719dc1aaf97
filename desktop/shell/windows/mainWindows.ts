import { randomUUID } from "node:crypto"
import type { HostWindow } from "../../host/Host.ts"
import { application } from "../application.ts"
import { write } from "../logs/runLog.ts"
import { getStore, removeStoreFile } from "../settings/getStore.ts"
import { WINDOW_IDS_KEY } from "../settings/settingsKeys.ts"
import { createWindowRegistry } from "./WindowRegistry.ts"
import { windowDataFile, windowStateFile } from "./windowFiles.ts"

const registry = createWindowRegistry<HostWindow>({
  read: () => getStore().get(WINDOW_IDS_KEY),
  write: (ids) => getStore().set(WINDOW_IDS_KEY, ids),
  cleanup: (id) => [windowStateFile(id), windowDataFile(id)].forEach(removeStoreFile),
})

const ids = new WeakMap<HostWindow, string>()

/** The id that a main window keeps from start to start. */
export const getWindowID = (window: HostWindow): string | undefined => ids.get(window)

/** Has a new main window come back at the next start, unless the user closes it before. */
export const registerWindow = (window: HostWindow, id: string): void => {
  ids.set(window, id)
  remember(() => registry.register(id, window))
  // Most windows get the focus while they open, before anybody listens.
  if (window.isFocused()) registry.focused(id)
  window.on("focus", () => registry.focused(id))
  window.on("closed", () => remember(() => registry.closed(id)))
}

/** The disk may be full. Then the next start opens other windows, and these go on. */
const remember = (change: () => void) => {
  try {
    change()
  } catch (error) {
    write("window", "failed to remember the open windows", { error }, "error")
  }
}

/** From here on, windows that close come back at the next start. */
export const setAppQuitting = (quitting = true): void => registry.setQuitting(quitting)

/**
 * Opens the windows of the last run again, or a first one. They also come back when the session ends, and when whatever
 * shows them ends unasked.
 */
export const restoreMainWindows = (
  createMainWindow: (id: string) => Promise<HostWindow>,
): Promise<readonly HostWindow[]> => {
  const { app } = application().host
  app.on("session-end", () => setAppQuitting())
  app.on("windows-lost", () => setAppQuitting())
  const persisted = registry.persisted()
  return openAll(persisted.length > 0 ? persisted : [randomUUID()], createMainWindow)
}

/** A window that can't open must not keep the others from it. Only when none does is that a failure. */
const openAll = async (wanted: readonly string[], open: (id: string) => Promise<HostWindow>) => {
  const results = await Promise.allSettled(wanted.map(open))
  const failures = results.filter((result) => result.status === "rejected").map(({ reason }) => reason as unknown)
  const windows = results.filter((result) => result.status === "fulfilled").map(({ value }) => value)
  if (windows.length === 0) throw failures[0]
  for (const error of failures) write("window", "failed to open a window", { error }, "error")
  return windows
}

/** The window that the user works in, or did last. */
export const getLastFocusedWindow = (): HostWindow | undefined => {
  const last = application().host.windows.focused() ?? registry.lastFocused()
  return last?.isDestroyed() ? undefined : last
}

/** For logs: a window that is gone has no address any more. */
export const safeWindowURL = (window: HostWindow): string => (window.isDestroyed() ? "<destroyed>" : window.url())
