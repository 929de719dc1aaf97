import { createSignal, onSettled, Show } from "solid-js"
import type { VanteloDiagnostics } from "../../bridge/VanteloBridge.ts"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Notice } from "../../session-ui/kit/Notice.tsx"

interface DiagnosticsEventsProps {
  readonly diagnostics: VanteloDiagnostics
  readonly t: VanteloTranslator
}

/** Whether diagnostic events are recorded. What is chosen holds at once. */
export function DiagnosticsEventsSettings(props: DiagnosticsEventsProps) {
  const [enabled, setEnabled] = createSignal<boolean>()
  const [unsaved, setUnsaved] = createSignal(false)
  onSettled(() => {
    props.diagnostics.getEventsEnabled().then(setEnabled, () => {})
  })
  let choices = 0
  const choose = (next: boolean) => {
    const choice = ++choices
    setUnsaved(false)
    setEnabled(next)
    props.diagnostics.setEventsEnabled(next).catch(() => choice === choices && setUnsaved(true))
  }
  return (
    <section class="privacy">
      <h3>{props.t("shell.settings.privacy.title")}</h3>
      <p>{props.t("shell.settings.privacy.description")}</p>
      <label class="row privacy__switch">
        <span>
          <span class="row__name">{props.t("shell.settings.privacy.toggle")}</span>
          <span>{props.t("shell.settings.privacy.hint")}</span>
        </span>
        <input
          type="checkbox"
          class="switch row__end"
          checked={enabled() ?? true}
          disabled={enabled() === undefined}
          onChange={(event) => choose(event.currentTarget.checked)}
        />
      </label>
      <Show when={unsaved()}>
        <Notice line tone="danger">
          <span>{props.t("shell.settings.privacy.saveError")}</span>
        </Notice>
      </Show>
    </section>
  )
}
