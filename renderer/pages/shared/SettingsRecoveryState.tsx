import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Button } from "../../session-ui/kit/Button.tsx"
import { Notice } from "../../session-ui/kit/Notice.tsx"

export type SettingsSection = "model" | "runtime"

interface SettingsRecoveryStateProps {
  readonly title: string
  readonly description: string
  readonly settingsSection: SettingsSection
  readonly t: VanteloTranslator
  readonly onOpenSettings: (section: SettingsSection) => void
}

/** Says what is missing and leads to the section of the settings where it can be mended. */
export function SettingsRecoveryState(props: SettingsRecoveryStateProps) {
  return (
    <Notice tone="warning">
      <div>
        <strong>{props.title}</strong>
        <p>{props.description}</p>
        <Button primary onClick={() => props.onOpenSettings(props.settingsSection)}>
          {props.t("shell.nav.settings")}
        </Button>
      </div>
    </Notice>
  )
}
