import { Show } from "solid-js"
import { IconButton } from "../session-ui/kit/IconButton.tsx"
import { Splash } from "../session-ui/kit/Splash.tsx"
import type { VanteloTranslator } from "./localisation/VanteloTranslator.ts"

interface SidebarProps {
  readonly collapsed: boolean
  readonly t: VanteloTranslator
  readonly onToggle: () => void
}

export function VanteloSidebar(props: SidebarProps) {
  return (
    <aside class="sidebar" data-collapsed={props.collapsed ? "" : undefined}>
      <header class="sidebar__header">
        <Show when={!props.collapsed} fallback={<Mark />}>
          <div class="brand">
            <strong class="brand__name">
              <Mark />
              Vantelo
            </strong>
            <span class="brand__subtitle">{props.t("shell.brand.subtitle")}</span>
          </div>
        </Show>
        <SidebarToggle {...props} />
      </header>
    </aside>
  )
}

function Mark() {
  return (
    <div class="brand__mark" aria-hidden="true">
      <Splash />
    </div>
  )
}

function SidebarToggle(props: SidebarProps) {
  const label = () => props.t(props.collapsed ? "shell.sidebar.expand" : "shell.sidebar.collapse")
  return (
    <IconButton
      icon={props.collapsed ? "chevron-right" : "chevron-left"}
      variant="ghost"
      aria-label={label()}
      aria-expanded={props.collapsed ? "false" : "true"}
      title={label()}
      onClick={() => props.onToggle()}
    />
  )
}
