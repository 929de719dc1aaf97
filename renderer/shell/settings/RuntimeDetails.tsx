import { For, Show } from "solid-js"
import type { VanteloRuntimeFailureCode, VanteloRuntimeStatus } from "@vantelo/contracts/runtimeStatus"
import type { TranslationKey, VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Icon } from "../../session-ui/kit/Icon.tsx"
import { Notice } from "../../session-ui/kit/Notice.tsx"

export const toneOfState = { ready: "success", unavailable: "danger", unsupported: "danger" } as const

const runtimeFailureKey = (code: VanteloRuntimeFailureCode): TranslationKey => `shell.settings.runtime.failure.${code}`

/** The parts of the runtime. They are in view as long as one of them has a problem. */
export function RuntimeDetails(props: { readonly status: VanteloRuntimeStatus; readonly t: VanteloTranslator }) {
  return (
    <>
      <details class="disclosure" open={props.status.state !== "ready"}>
        <summary>
          <Icon name="chevron-down" size="small" />
          <strong>{props.t("shell.settings.runtime.details")}</strong>
        </summary>
        <ul class="rows">
          <For each={props.status.components}>
            {(part) => (
              <li class="row runtime-part">
                <span class="row__name">{props.t(`shell.settings.runtime.component.${part.component}`)}</span>
                <span>{part.version ?? props.t("shell.settings.runtime.versionUnavailable")}</span>
                <span class="mark row__end" data-tone={toneOfState[part.state]}>
                  {props.t(`shell.settings.runtime.state.${part.state}`)}
                </span>
                <Show when={part.failureCode}>{(code) => <p>{props.t(runtimeFailureKey(code()))}</p>}</Show>
              </li>
            )}
          </For>
        </ul>
      </details>
      <Show when={props.status.restartRequired}>
        <Notice line tone="warning">
          <span>{props.t("shell.settings.runtime.restartRequired")}</span>
        </Notice>
      </Show>
    </>
  )
}
