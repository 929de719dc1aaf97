import type { VanteloTranslator } from "../localisation/VanteloTranslator.ts"
import { EmptyState } from "../session-ui/kit/EmptyState.tsx"
import { findVanteloDestination, type VanteloView } from "./navigation.ts"

interface PendingWorkspaceProps {
  readonly view: VanteloView
  readonly t: VanteloTranslator
  /** Where no project is open; an open one has its way back in the title bar. */
  readonly onBack?: () => void
}

/** Stands for a page of a project that can't be shown. */
export function PendingWorkspace(props: PendingWorkspaceProps) {
  const destination = () => findVanteloDestination(props.view)
  return (
    <EmptyState
      alone
      icon="slides"
      eyebrow={props.t("shell.workspace.pending")}
      title={props.t(destination()?.labelKey ?? "shell.nav.projects")}
      description={props.t(destination()?.descriptionKey ?? "shell.workspace.pendingDescription")}
      note={props.t("shell.workspace.pendingDescription")}
      action={props.onBack && props.t("shell.workspace.back")}
      onAction={props.onBack}
    />
  )
}

/** Stands for a page outside of projects that this version doesn't have. */
export function SectionPending(props: { readonly view: VanteloView; readonly t: VanteloTranslator }) {
  return (
    <EmptyState
      alone
      icon="template"
      title={props.t(findVanteloDestination(props.view)?.labelKey ?? "shell.nav.projects")}
      description={props.t("shell.section.pending")}
    />
  )
}
