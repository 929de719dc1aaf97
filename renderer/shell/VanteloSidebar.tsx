import { For, Show } from "solid-js"
import type { VanteloTranslator } from "../localisation/VanteloTranslator.ts"
import { flag, marked } from "../session-ui/kit/flag.ts"
import { Icon, type IconName } from "../session-ui/kit/Icon.tsx"
import { IconButton } from "../session-ui/kit/IconButton.tsx"
import { named } from "../session-ui/kit/named.ts"
import { Splash } from "../session-ui/kit/Splash.tsx"
import {
  VANTELO_PRIMARY_NAVIGATION,
  VANTELO_SECONDARY_NAVIGATION,
  type VanteloDestination,
  type VanteloView,
} from "./navigation.ts"

interface SidebarProps {
  readonly collapsed: boolean
  /** While an edit isn't safely stored, nothing leads away from it. */
  readonly disabled: boolean
  readonly view: VanteloView
  readonly t: VanteloTranslator
  readonly onToggle: () => void
  readonly onNew: () => void
  readonly onNavigate: (view: VanteloView) => void
}

const SIDEBAR_NAV_ICONS: Readonly<Partial<Record<VanteloView, IconName>>> = {
  home: "projects",
  templates: "template",
  settings: "settings",
}

/** Projects stay marked wherever a project is shown, opened or made. */
export const isVanteloSidebarDestinationActive = (destination: VanteloView, view: VanteloView): boolean =>
  destination === view || (destination === "home" && view !== "templates" && view !== "settings")

export function VanteloSidebar(props: SidebarProps) {
  return (
    <aside class="sidebar" data-collapsed={marked(props.collapsed)}>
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
      <button
        type="button"
        class="sidebar__new"
        {...named(props.t("shell.sidebar.new"))}
        disabled={props.disabled}
        onClick={() => props.onNew()}
      >
        <Icon name="new-session" />
        <span>{props.t("shell.sidebar.new")}</span>
      </button>
      <nav class="sidebar__list" aria-label={props.t("shell.nav.label")}>
        <For each={VANTELO_PRIMARY_NAVIGATION}>{(item) => <SidebarDestinationButton item={item} {...props} />}</For>
      </nav>
      <nav class="sidebar__list sidebar__list--end" aria-label={props.t("shell.nav.secondary")}>
        <For each={VANTELO_SECONDARY_NAVIGATION}>{(item) => <SidebarDestinationButton item={item} {...props} />}</For>
      </nav>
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

function SidebarToggle(props: Pick<SidebarProps, "collapsed" | "onToggle" | "t">) {
  return (
    <IconButton
      icon={props.collapsed ? "chevron-right" : "chevron-left"}
      variant="ghost"
      {...named(props.t(props.collapsed ? "shell.sidebar.expand" : "shell.sidebar.collapse"))}
      aria-expanded={flag(!props.collapsed)}
      onClick={() => props.onToggle()}
    />
  )
}

function SidebarDestinationButton(props: SidebarProps & { readonly item: VanteloDestination }) {
  const label = () => props.t(props.item.labelKey)
  return (
    <button
      type="button"
      class="sidebar__item"
      {...named(label())}
      aria-current={isVanteloSidebarDestinationActive(props.item.view, props.view) ? "page" : undefined}
      disabled={props.disabled && props.item.view !== props.view}
      onClick={() => props.onNavigate(props.item.view)}
    >
      <Icon name={SIDEBAR_NAV_ICONS[props.item.view] ?? "folder"} />
      <span>{label()}</span>
    </button>
  )
}
