import { Show } from "solid-js"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Button } from "../../session-ui/kit/Button.tsx"
import type { SettingsSection } from "./SettingsRecoveryState.tsx"
import { settingsSectionOf } from "./workflowProgress.ts"

/** Leads to the settings, where a failure is mended there. */
export function SettingsForFailure(props: {
  readonly code: string
  readonly t: VanteloTranslator
  readonly onOpenSettings: (section: SettingsSection) => void
}) {
  return (
    <Show when={settingsSectionOf(props.code)}>
      {(section) => <Button onClick={() => props.onOpenSettings(section())}>{props.t("shell.nav.settings")}</Button>}
    </Show>
  )
}
