import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Icon } from "../../session-ui/kit/Icon.tsx"
import { SettingsSection } from "./SettingsSection.tsx"

export const VANTELO_WEBSITE = "https://vantelo.example"

interface AboutSettingsProps {
  readonly version: string
  readonly t: VanteloTranslator
  readonly openExternal: (url: string) => void
}

export function AboutSettings(props: AboutSettingsProps) {
  return (
    <SettingsSection
      name="about"
      title={props.t("shell.settings.about.title")}
      description={props.t("shell.settings.about.description")}
    >
      <dl class="rows">
        <div class="row">
          <dt class="row__name">{props.t("shell.settings.about.version")}</dt>
          <dd class="row__end selectable">{props.version}</dd>
        </div>
        <div class="row">
          <dt class="row__name">{props.t("shell.settings.about.website")}</dt>
          <dd class="row__end">
            <button type="button" class="link" onClick={() => props.openExternal(VANTELO_WEBSITE)}>
              {new URL(VANTELO_WEBSITE).host}
              <Icon name="square-arrow-top-right" size="small" />
            </button>
          </dd>
        </div>
        <div class="row">
          <dt class="row__name">{props.t("shell.settings.about.contact")}</dt>
          <dd class="row__end selectable">{props.t("shell.settings.about.contactEmail")}</dd>
        </div>
      </dl>
    </SettingsSection>
  )
}
