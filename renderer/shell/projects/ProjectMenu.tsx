import { createEffect, Show } from "solid-js"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { flag } from "../../session-ui/kit/flag.ts"
import { Icon } from "../../session-ui/kit/Icon.tsx"
import { IconButton } from "../../session-ui/kit/IconButton.tsx"
import { named } from "../../session-ui/kit/named.ts"
import type { ProjectScope } from "./projectList.ts"

export interface ProjectMenuProps {
  readonly project: { readonly name: string }
  readonly scope: ProjectScope
  readonly t: VanteloTranslator
  readonly busy: boolean
  readonly removing: boolean
  readonly menuOpen: boolean
  /** Opens the closed menu and closes the open one. */
  readonly onToggleMenu: () => void
  readonly onRemove: () => void
  readonly onDelete: () => void
}

/** What else can be done with a project: leave the recent list, or be deleted from the full one. */
export function ProjectMenu(props: ProjectMenuProps) {
  let area!: HTMLDivElement
  const focusTrigger = () => area.querySelector("button")!.focus()
  const focusItem = () => area.querySelector<HTMLElement>("[role=menuitem]")?.focus()

  createEffect(
    () => props.menuOpen,
    (open) => {
      if (open) queueMicrotask(() => props.menuOpen && focusItem())
    },
  )

  const moves = (event: KeyboardEvent) => {
    const inMenu = (event.target as Element).closest("[role=menu]") !== null
    const isArrow = event.key === "ArrowDown" || event.key === "ArrowUp"
    if (isArrow || (inMenu && (event.key === "Home" || event.key === "End"))) {
      event.preventDefault()
      if (props.menuOpen) focusItem()
      else props.onToggleMenu()
    }
    if (!inMenu || (event.key !== "Escape" && event.key !== "Tab")) return
    if (event.key === "Escape") {
      event.preventDefault()
      event.stopPropagation()
    }
    props.onToggleMenu()
    focusTrigger()
  }

  // The dialog gives the focus back to where it was: that must still be there then.
  const askToDelete = () => {
    focusTrigger()
    props.onDelete()
  }

  return (
    <div class="project__menu" data-menu-area="" ref={area} onKeyDown={moves}>
      <IconButton
        icon="dot-grid"
        variant="ghost"
        {...named(`${props.t("shell.projects.moreActions")}：${props.project.name}`)}
        aria-haspopup="menu"
        aria-expanded={flag(props.menuOpen)}
        disabled={props.busy}
        onClick={() => props.onToggleMenu()}
      />
      <Show when={props.menuOpen}>
        <div class="menu" role="menu">
          <Show
            when={props.scope === "recent"}
            fallback={
              <button type="button" role="menuitem" class="menu__item" data-tone="danger" onClick={askToDelete}>
                <Icon name="trash" size="small" />
                {props.t("shell.projects.delete")}
              </button>
            }
          >
            <button type="button" role="menuitem" class="menu__item" onClick={() => props.onRemove()}>
              <Icon name="archive" size="small" />
              {props.t(props.removing ? "shell.projects.removing" : "shell.projects.removeRecent")}
            </button>
          </Show>
        </div>
      </Show>
    </div>
  )
}
