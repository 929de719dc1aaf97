import { Show } from "solid-js"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Icon } from "../../session-ui/kit/Icon.tsx"
import { SettingsSection } from "./SettingsSection.tsx"

/** The product's website and mail address; empty where the build names none. */
export const VANTELO_WEBSITE = import.meta.env.VANTELO_WEBSITE
const contact = import.meta.env.VANTELO_CONTACT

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
        <Show when={VANTELO_WEBSITE}>
          {(website) => (
            <div class="row">
              <dt class="row__name">{props.t("shell.settings.about.website")}</dt>
              <dd class="row__end">
                <button type="button" class="link" onClick={() => props.openExternal(website())}>
                  {new URL(website()).host}
                  <Icon name="square-arrow-top-right" size="small" />
                </button>
              </dd>
            </div>
          )}
        </Show>
        <Show when={contact}>
          <div class="row">
            <dt class="row__name">{props.t("shell.settings.about.contact")}</dt>
            <dd class="row__end selectable">{contact}</dd>
          </div>
        </Show>
      </dl>
    </SettingsSection>
  )
}
