/*
 * Turns the table of menus into the native menu of a Mac and hands it to the host. Menus and
 * entries meant for other platforms are dropped, labels are translated, and each entry without a
 * role gets a click handler. A click ends in `choose`, which opens a link, runs an action on the
 * focused window or sends a command to the page.
 */
import type { MenuItem } from "../../host/Host.ts"
import { application } from "../application.ts"
import { nativeT } from "../texts/nativeT.ts"
import { UPDATER_ENABLED } from "../updater/updaterSettings.ts"
import { openExternalURL } from "../windows/links.ts"
import { DESKTOP_MENU, type DesktopMenuEntry, type DesktopMenuItem, desktopMenuVisible } from "./desktopMenu.ts"
import { type MenuHandlers, runDesktopMenuAction } from "./runDesktopMenuAction.ts"

export interface MenuDependencies extends MenuHandlers {
  /** Sends a command to the page that the user works in. */
  readonly trigger: (command: string) => void
}

/** Shows the native menu, which only a Mac has. False where the host can't show one either. */
export const createMenu = (dependencies: MenuDependencies, platform = process.platform): boolean => {
  if (platform !== "darwin") return false
  const menus = DESKTOP_MENU.filter((menu) => desktopMenuVisible(menu, "macos"))
  return application().host.desktop.setApplicationMenu(
    menus.map(({ labelKey, role, items }): MenuItem => {
      const label = nativeT(labelKey)
      // The system fills such a menu, so its `items` are not passed on.
      if (role) return { type: "item", role, label }
      const visible = items.filter((entry) => desktopMenuVisible(entry, "macos"))
      return { type: "item", label, items: visible.map((entry) => nativeItem(entry, dependencies)) }
    }),
  )
}

export const nativeItem = (entry: DesktopMenuEntry, dependencies: MenuDependencies): MenuItem => {
  if (entry.type === "separator") return entry
  const { labelKey, role, accelerator } = entry
  const label = labelKey && nativeT(labelKey)
  // An entry with a role loses its action and accelerator here: `undo` gives only role and label,
  // and `edit.undo` is not run from this menu.
  if (role) return { type: "item", role, label }
  const click = () => choose(entry, dependencies)
  return { type: "item", label, accelerator: accelerator?.macos, enabled: isEnabled(entry), click }
}

const isEnabled = (entry: DesktopMenuItem) => {
  if (entry.enabled === "updater") return UPDATER_ENABLED
  // A link that is present but undefined disables its entry; an entry without the `href` key stays
  // enabled.
  return !("href" in entry) || entry.href !== undefined
}

/**
 * The first of link, action and command wins, and the others are ignored.
 */
const choose = ({ command, action, href }: DesktopMenuItem, dependencies: MenuDependencies) => {
  if (href) return openExternalURL(href)
  // Asks for the focused window at the click, not when the menu is built.
  if (action) return runDesktopMenuAction(application().host.windows.focused(), action, dependencies)
  if (command) dependencies.trigger(command)
}
