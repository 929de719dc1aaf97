import { Show } from "solid-js"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"

export interface ReturnButtonProps {
  /** Missing while no project is open. */
  readonly onReturn: (() => void) | undefined
  readonly t: VanteloTranslator
}

/** The way back from where something was mended to the project that had to wait for it. */
export function ReturnButton(props: ReturnButtonProps) {
  return (
    <Show when={props.onReturn}>
      {(goBack) => (
        <button type="button" class="button button--quiet" onClick={() => goBack()()}>
          {props.t("shell.settings.return")}
        </button>
      )}
    </Show>
  )
}
