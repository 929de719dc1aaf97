import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { ConfirmDialog } from "../../session-ui/kit/ConfirmDialog.tsx"

interface DeleteProjectDialogProps {
  readonly project: { readonly name: string }
  readonly deleting: boolean
  readonly error: boolean
  readonly t: VanteloTranslator
  readonly onCancel: () => void
  readonly onConfirm: () => void
}

export function DeleteProjectDialog(props: DeleteProjectDialogProps) {
  return (
    <ConfirmDialog
      icon="trash"
      title={props.t("shell.projects.deleteConfirmTitle")}
      subject={props.project.name}
      description={props.t("shell.projects.deleteConfirmDescription")}
      error={props.error ? props.t("shell.projects.deleteError") : undefined}
      cancel={props.t("shell.projects.deleteCancel")}
      confirm={props.t(props.deleting ? "shell.projects.deleting" : "shell.projects.deleteConfirm")}
      busy={props.deleting}
      onCancel={props.onCancel}
      onConfirm={props.onConfirm}
    />
  )
}
