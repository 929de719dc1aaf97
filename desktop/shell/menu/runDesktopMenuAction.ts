/*
 * Turns the name of a menu action into a call. Names are looked up in three places in turn:
 * handlerOf for what the application does, onWindow for what a window does itself, and edits for
 * editing commands. The first works without a window, the other two need one. The same tables
 * yield the type DesktopMenuAction, so an action added to a table is also added to the type.
 */
import type { EditCommand, HostWindow } from "../../host/Host.ts"
import { setZoom } from "../windows/zoom.ts"

/** What the rest of the application does for the menu. */
export interface MenuHandlers {
  readonly openWindow?: () => void
  readonly checkForUpdates?: () => void
  readonly relaunch?: () => void
}

/**
 * The result is unknown because some actions may answer a promise; the caller discards it.
 */
type OfWindow = (window: HostWindow) => unknown

/**
 * `satisfies` checks the functions yet keeps the literal keys, from which DesktopMenuAction is
 * made.
 */
const onWindow = {
  "window.close": (window) => window.close(),
  "window.minimize": (window) => window.setState("minimized"),
  "window.toggleMaximize": (window) => window.setState(window.state() === "maximized" ? "normal" : "maximized"),
  "view.reload": (window) => window.reload(),
  "view.toggleDevTools": (window) => window.devTools.toggle(),
  "view.resetZoom": (window) => setZoom(window, 1),
  "view.zoomIn": (window) => setZoom(window, window.zoom() + 0.2),
  "view.zoomOut": (window) => setZoom(window, window.zoom() - 0.2),
  "view.toggleFullscreen": (window) => window.setState(window.state() === "fullscreen" ? "normal" : "fullscreen"),
} as const satisfies Readonly<Record<string, OfWindow>>

/**
 * Holds names of handlers instead of functions, because the handlers come with each call.
 */
const handlerOf = {
  "app.checkForUpdates": "checkForUpdates",
  "app.relaunch": "relaunch",
  "window.new": "openWindow",
} as const satisfies Readonly<Record<string, keyof MenuHandlers>>

/**
 * Built from EditCommand so that a misspelt command fails to compile, but typed by string so that
 * `has` accepts whatever a page sends.
 */
const edits: ReadonlySet<string> = new Set<EditCommand>(["undo", "redo", "cut", "copy", "paste", "delete", "selectAll"])

export type DesktopMenuAction = keyof typeof onWindow | keyof typeof handlerOf | `edit.${EditCommand}`

/** Does what an entry of the menu says. Pages may name anything, and what is unknown or lacks its window does nothing. */
export const runDesktopMenuAction = (window: HostWindow | undefined, action: string, handlers: MenuHandlers): void => {
  // Comes before the check for a window, so "window.new" works when none is open. Object.hasOwn
  // keeps inherited names such as "constructor" from counting as actions.
  if (Object.hasOwn(handlerOf, action)) return handlers[handlerOf[action as keyof typeof handlerOf]]?.()
  if (!window) return
  if (Object.hasOwn(onWindow, action)) return void onWindow[action as keyof typeof onWindow](window)
  // "edit.copy" gives "copy"; without a match the command is empty, which is not in the set.
  const [, command = ""] = /^edit\.(.+)$/.exec(action) ?? []
  if (edits.has(command)) window.edit(command as EditCommand)
}
