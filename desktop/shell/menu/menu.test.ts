/*
 * Checks the menu's content per platform and what its actions do to a window. The first two tests
 * go through openMenu, which puts a recording setApplicationMenu on the test application's host
 * and then builds the menu, so a test application has to exist before it is called. The last test
 * skips the menu and hands action names straight to runDesktopMenuAction with a test window.
 */
import { expect, it, vi } from "vitest"
import type { HostWindow, MenuItem } from "../../host/Host.ts"
import { application } from "../application.ts"
import { testApplication } from "../testing/testApplication.ts"
import { testWindow } from "../windows/testing/TestWindow.ts"
import { createMenu } from "./createMenu.ts"
import { runDesktopMenuAction } from "./runDesktopMenuAction.ts"

/** On a host that can show a menu. */
const openMenu = (platform: NodeJS.Platform) => {
  const [trigger, checkForUpdates] = [vi.fn(), vi.fn()]
  // Stays empty unless createMenu hands a menu to the host, which is what the Linux test relies
  // on.
  let shown: readonly MenuItem[] = []
  const setApplicationMenu = (menu: readonly MenuItem[]) => {
    shown = menu
    return true
  }
  Object.assign(application().host.desktop, { setApplicationMenu })
  const isShown = createMenu({ trigger, checkForUpdates }, platform)
  // Menus without a label or without items yield false or undefined, which the empty list
  // replaces, so flatMap drops them.
  const itemsOf = (label: string) =>
    shown.flatMap((menu) => ("label" in menu && menu.label === label && menu.items) || [])
  const find = (menu: string, label: string) =>
    itemsOf(menu).find((item) => "label" in item && item.label === label) as Extract<MenuItem, { type: "item" }>
  return { isShown, shown, itemsOf, find, trigger }
}

it("a Mac gets the menus with its own entries and keys", () => {
  using _application = testApplication()
  const { itemsOf, find, shown, trigger } = openMenu("darwin")
  expect(itemsOf("File").map((item) => ("label" in item ? item.label : item.type))).toEqual([
    "New Session",
    "Open Project...",
    "New Window",
    "separator",
    "Close Window",
  ])
  // toEqual would fail on a click function here, so closing is left to the role.
  expect(find("File", "Close Window")).toEqual({ type: "item", role: "close", label: "Close Window" })
  expect(find("Vantelo", "Check for Updates...")).toMatchObject({ enabled: false })
  expect(shown).toContainEqual({ type: "item", role: "windowMenu", label: "Window" })
  expect(find("Vantelo", "Settings")).toMatchObject({ accelerator: "Cmd+,", enabled: true })
  // The optional call would pass silently if click were missing; the expectation on trigger
  // catches that.
  find("Vantelo", "Settings").click?.()
  expect(trigger).toHaveBeenCalledExactlyOnceWith("settings.open")
})

it("no other system gets a menu", () => {
  using _application = testApplication()
  expect(openMenu("linux")).toMatchObject({ isShown: false, shown: [] })
})

it("actions change the window that they are meant for, and unknown ones nothing", () => {
  const window = testWindow()
  // Passes the new state on to the window, because the second toggle reads it: first "maximized"
  // is asked for, then "normal".
  const setState = vi.fn(async (state) => window.become(state))
  const edit = vi.fn()
  Object.assign(window, { setState, edit })
  const run = (action: string, target: HostWindow | undefined = window) => runDesktopMenuAction(target, action, {})
  for (const _ of [1, 2]) run("window.toggleMaximize")
  expect(setState.mock.calls).toEqual([["maximized"], ["normal"]])
  run("edit.selectAll")
  expect(edit).toHaveBeenCalledExactlyOnceWith("selectAll")
  // Zooming in from here asks for 10.2, and the zoom has to stay at 10.
  void window.setZoom(10)
  run("view.zoomIn")
  expect(window.zoom()).toBe(10)
  // Passes if nothing throws: "constructor" is inherited by every plain object, "toString" is no
  // edit command, "edit." names none, and "app.relaunch" is known but has no handler here.
  for (const action of ["constructor", "edit.toString", "edit.", "app.relaunch"]) run(action)
  // Called directly, since run would replace undefined by its default window.
  runDesktopMenuAction(undefined, "view.reload", {})
})
