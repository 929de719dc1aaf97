/*
 * Describes the application's menus as plain data, one table for macOS and Windows. Nothing runs
 * here: an entry only names a role, a command, an action or a link, and `createMenu` gives these
 * their effect on a Mac. Differences between the platforms are kept in the entries themselves,
 * through `platforms` and an accelerator for each platform. The order of the table is the order on
 * the screen, since filtering by `desktopMenuVisible` keeps it.
 */
import type { DesktopNativeKey } from "@vantelo/contracts/desktopNativeTexts"
import type { DesktopMenuAction } from "./runDesktopMenuAction.ts"
import { helpLinks } from "./helpLinks.ts"

/**
 * Not the names that Node uses: `createMenu` tests for "darwin" and then asks for "macos".
 */
export type MenuPlatform = "macos" | "windows"

/**
 * Shared by menus, items and separators, so one test serves all three. "settings" stands in the
 * table twice because of it: in the app menu for macOS and in the file menu for Windows only.
 */
interface Visible {
  /** Everywhere, unless it says where. */
  readonly platforms?: readonly MenuPlatform[]
}

/** An entry has a role of the system, or one of a page's command, an action of this process and a link. */
export interface DesktopMenuItem extends Visible {
  readonly type: "item"
  /**
   * Left out for entries such as "about" and "quit", whose role is all they have; the native item
   * then gets an undefined label.
   */
  readonly labelKey?: DesktopNativeKey
  /**
   * Comes before everything else in the native menu, where an entry with a role gets no click
   * handler.
   */
  readonly role?: string
  /**
   * Goes to the page through `trigger`, and only if the entry has neither link nor action.
   */
  readonly command?: string
  readonly action?: DesktopMenuAction
  /**
   * Undefined is allowed on purpose: an entry whose link isn't set stays in the menu but is
   * disabled.
   */
  readonly href?: string | undefined
  /**
   * A platform that is missing has no shortcut from this table: "newSession" has one on macOS
   * only.
   */
  readonly accelerator?: Readonly<Partial<Record<MenuPlatform, string>>>
  /** Only where the application updates itself. */
  readonly enabled?: "updater"
}

/**
 * A separator may be limited to a platform too, so that it can go together with the entries around
 * it.
 */
export type DesktopMenuEntry = DesktopMenuItem | ({ readonly type: "separator" } & Visible)

export interface DesktopMenu extends Visible {
  readonly id: string
  /**
   * Required, unlike that of an item: the label is looked up even for a menu with a role.
   */
  readonly labelKey: DesktopNativeKey
  /** A whole menu of the system, which then stands in place of the items. */
  readonly role?: string
  /**
   * Still needed beside a role by the type, though `createMenu` doesn't read them then, as with
   * the window menu.
   */
  readonly items: readonly DesktopMenuEntry[]
}

/**
 * Cuts the prefix off a text key, so `desktop.menu.undo` gives `undo`. Keys outside the menu
 * become `never` and drop out of the union, so a misspelt name in the table fails to compile.
 */
type Name<Key> = Key extends `desktop.menu.${infer Rest}` ? Rest : never

/**
 * Puts the prefix back on: "undo" gets the key `desktop.menu.undo`. Without a name, no `labelKey`
 * is set at all. Spreading `rest` keeps an `href` that is undefined as a key of the entry, which
 * `isEnabled` relies on to disable it.
 */
const item = (name: Name<DesktopNativeKey> | undefined, rest: Omit<DesktopMenuItem, "type" | "labelKey">) =>
  ({ type: "item", ...(name && { labelKey: `desktop.menu.${name}` as const }), ...rest }) as const

/**
 * One object stands at every separator of the table, and `nativeItem` passes it on as it is, so it
 * must not be changed.
 */
const separator = { type: "separator" } as const

/** All menus of the application, with what each entry does. */
export const DESKTOP_MENU: readonly DesktopMenu[] = [
  {
    id: "app",
    labelKey: "desktop.menu.app",
    platforms: ["macos"],
    items: [
      item(undefined, { role: "about" }),
      item("checkForUpdates", { action: "app.checkForUpdates", enabled: "updater" }),
      item("settings", { command: "settings.open", accelerator: { macos: "Cmd+," } }),
      item("reloadWebview", { action: "view.reload" }),
      item("restart", { action: "app.relaunch" }),
      item("exportLogs", { command: "logs.export" }),
      separator,
      item(undefined, { role: "hide" }),
      item(undefined, { role: "hideOthers" }),
      item(undefined, { role: "unhide" }),
      separator,
      item(undefined, { role: "quit" }),
    ],
  },
  {
    id: "file",
    labelKey: "desktop.menu.file",
    items: [
      item("newSession", { command: "session.new", accelerator: { macos: "Shift+Cmd+S" } }),
      item("openProject", { command: "project.open", accelerator: { macos: "Cmd+O" } }),
      item("settings", { command: "settings.open", accelerator: { windows: "Ctrl+," }, platforms: ["windows"] }),
      item("newWindow", { action: "window.new", accelerator: { macos: "Cmd+Shift+N", windows: "Ctrl+Shift+N" } }),
      separator,
      item("closeWindow", { role: "close", action: "window.close" }),
    ],
  },
  {
    id: "edit",
    labelKey: "desktop.menu.edit",
    items: [
      item("undo", { role: "undo", action: "edit.undo", accelerator: { windows: "Ctrl+Z" } }),
      item("redo", { role: "redo", action: "edit.redo", accelerator: { windows: "Ctrl+Y" } }),
      separator,
      item("cut", { role: "cut", action: "edit.cut", accelerator: { windows: "Ctrl+X" } }),
      item("copy", { role: "copy", action: "edit.copy", accelerator: { windows: "Ctrl+C" } }),
      item("paste", { role: "paste", action: "edit.paste", accelerator: { windows: "Ctrl+V" } }),
      item("delete", { action: "edit.delete" }),
      item("selectAll", { role: "selectAll", action: "edit.selectAll", accelerator: { windows: "Ctrl+A" } }),
    ],
  },
  {
    id: "view",
    labelKey: "desktop.menu.view",
    items: [
      item("toggleSidebar", { command: "sidebar.toggle" }),
      item("toggleTerminal", { command: "terminal.toggle", accelerator: { macos: "Ctrl+`" } }),
      item("toggleFileTree", { command: "fileTree.toggle" }),
      separator,
      item("reload", { role: "reload", action: "view.reload" }),
      item("toggleDeveloperTools", { role: "toggleDevTools", action: "view.toggleDevTools" }),
      separator,
      item("actualSize", { role: "resetZoom", action: "view.resetZoom", accelerator: { windows: "Ctrl+0" } }),
      item("zoomIn", { role: "zoomIn", action: "view.zoomIn", accelerator: { windows: "Ctrl++" } }),
      item("zoomOut", { role: "zoomOut", action: "view.zoomOut", accelerator: { windows: "Ctrl+-" } }),
      separator,
      item("toggleFullScreen", { role: "togglefullscreen", action: "view.toggleFullscreen" }),
    ],
  },
  {
    id: "go",
    labelKey: "desktop.menu.go",
    items: [
      item("back", { command: "common.goBack", accelerator: { macos: "Cmd+[" } }),
      item("forward", { command: "common.goForward", accelerator: { macos: "Cmd+]" } }),
      separator,
      item("previousSession", { command: "session.previous", accelerator: { macos: "Option+Up" } }),
      item("nextSession", { command: "session.next", accelerator: { macos: "Option+Down" } }),
      separator,
      item("previousProject", { command: "project.previous", accelerator: { macos: "Cmd+Option+Up" } }),
      item("nextProject", { command: "project.next", accelerator: { macos: "Cmd+Option+Down" } }),
    ],
  },
  {
    id: "window",
    labelKey: "desktop.menu.window",
    role: "windowMenu",
    items: [
      item("minimize", { action: "window.minimize" }),
      item("maximize", { action: "window.toggleMaximize" }),
      separator,
      item("closeWindow", { action: "window.close" }),
    ],
  },
  {
    id: "help",
    labelKey: "desktop.menu.help",
    items: [
      item("documentation", { href: helpLinks.documentation }),
      item("supportForum", { href: helpLinks.supportForum }),
      item("exportLogs", { command: "logs.export" }),
      separator,
      item("shareFeedback", { href: helpLinks.shareFeedback }),
      item("reportBug", { href: helpLinks.reportBug }),
    ],
  },
]

/**
 * Without a list the answer is true. `["windows"]` gives false for "macos", and an empty list
 * would hide the entry everywhere, since only a missing one falls back to true.
 */
export const desktopMenuVisible = ({ platforms }: Visible, platform: MenuPlatform): boolean =>
  platforms?.includes(platform) ?? true
