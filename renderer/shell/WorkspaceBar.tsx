import { For } from "solid-js"
import type { VanteloProjectWorkspace } from "@vantelo/contracts/projectChannels"
import type { VanteloProjectWorkspaceView } from "@vantelo/contracts/workspaceView"
import type { VanteloTranslator } from "../localisation/VanteloTranslator.ts"
import { Button } from "../session-ui/kit/Button.tsx"
import { vanteloWorkspacesForWorkflow, type VanteloView } from "./navigation.ts"

interface WorkspaceBarProps {
  readonly project: VanteloProjectWorkspace
  readonly view: VanteloView
  /** While an edit isn't safely stored, only its own page can be had. */
  readonly unsafe: boolean
  readonly t: VanteloTranslator
  readonly onWorkspace: (view: VanteloProjectWorkspaceView) => void
  readonly onBack: () => void
}

/** The title bar of an open project: its name, its one or two pages, and the way back. */
export function WorkspaceBar(props: WorkspaceBarProps) {
  return (
    <header class="title-bar">
      <p class="title-bar__project">
        <span>{props.t("shell.workspace.project")}</span>
        <strong title={props.project.name}>{props.project.name}</strong>
      </p>
      <nav class="tabs" aria-label={props.t("shell.workspace.navigation")}>
        <For each={vanteloWorkspacesForWorkflow(props.project.workflowType)}>
          {(page) => (
            <button
              type="button"
              class="tab"
              aria-current={page.view === props.view ? "page" : undefined}
              disabled={props.unsafe && page.view !== props.view}
              onClick={() => props.onWorkspace(page.view)}
            >
              {props.t(page.labelKey)}
            </button>
          )}
        </For>
      </nav>
      <Button quiet class="title-bar__back" disabled={props.unsafe} onClick={() => props.onBack()}>
        {props.t("shell.workspace.back")}
      </Button>
    </header>
  )
}
