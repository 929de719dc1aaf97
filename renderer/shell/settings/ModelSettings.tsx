import { Show } from "solid-js"
import type { Unsubscribe, VanteloModelSettingsArea } from "../../bridge/VanteloBridge.ts"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Button } from "../../session-ui/kit/Button.tsx"
import { ConfirmDialog } from "../../session-ui/kit/ConfirmDialog.tsx"
import { createModelSettings, type ModelSettingsState } from "./createModelSettings.ts"
import { LoadFailure } from "./LoadFailure.tsx"
import { ModelSettingsForm } from "./ModelSettingsForm.tsx"
import { SettingsSection, SettingsSkeleton } from "./SettingsSection.tsx"

interface ModelSettingsProps {
  readonly settings: VanteloModelSettingsArea
  readonly onRuntimeRestarted?: (listener: () => void) => Unsubscribe
  readonly onReturn?: (() => void) | undefined
  readonly t: VanteloTranslator
}

/** The one model that writes the decks: where it is, what it is called, and its key, which only ever goes in. */
export function ModelSettings(props: ModelSettingsProps) {
  const model = createModelSettings(props)
  const isShown = () => !model.loading() && !model.loadFailed()
  const mark = () =>
    model.stored()?.configured
      ? ({ tone: "success", text: props.t("shell.settings.model.configured") } as const)
      : ({ tone: "neutral", text: props.t("shell.settings.model.unconfigured") } as const)
  return (
    <SettingsSection
      name="model"
      title={props.t("shell.settings.model.title")}
      description={props.t("shell.settings.model.description")}
      mark={isShown() ? mark() : undefined}
    >
      <Show when={model.loading()}>
        <SettingsSkeleton label={props.t("shell.settings.model.loading")} />
      </Show>
      <Show when={!model.loading() && model.loadFailed()}>
        <LoadFailure text={props.t("shell.settings.model.loadError")} t={props.t} onRetry={model.reload} />
      </Show>
      {/* Hidden, not removed: what was typed stays, and so does the place of the keyboard. */}
      <div class="model" hidden={!isShown()}>
        <ModelSettingsForm model={model} onReturn={props.onReturn} t={props.t} />
        <section class="danger-zone">
          <div>
            <h3>{props.t("shell.settings.model.danger.title")}</h3>
            <p>{props.t("shell.settings.model.danger.description")}</p>
          </div>
          <Button
            data-tone="danger"
            disabled={!model.stored()?.configured || model.running() !== undefined}
            onClick={model.askToRemove}
          >
            {props.t("shell.settings.model.remove")}
          </Button>
        </section>
      </div>
      <Show when={model.removing()}>
        <RemoveModelDialog model={model} t={props.t} />
      </Show>
    </SettingsSection>
  )
}

function RemoveModelDialog(props: { readonly model: ModelSettingsState; readonly t: VanteloTranslator }) {
  const removing = () => props.model.running() === "removing"
  const failure = () => {
    const result = props.model.result()
    return result && props.t(`shell.settings.model.result.${result}`)
  }
  return (
    <ConfirmDialog
      icon="warning"
      title={props.t("shell.settings.model.removeConfirmTitle")}
      description={props.t("shell.settings.model.removeConfirmDescription")}
      error={failure()}
      cancel={props.t("shell.settings.model.removeCancel")}
      confirm={props.t(removing() ? "shell.settings.model.removing" : "shell.settings.model.removeConfirm")}
      busy={props.model.running() !== undefined}
      onCancel={() => props.model.keep()}
      onConfirm={() => void props.model.remove()}
    />
  )
}
