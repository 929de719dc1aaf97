import { Show } from "solid-js"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Button } from "../../session-ui/kit/Button.tsx"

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
        <Button quiet onClick={() => goBack()()}>
          {props.t("shell.settings.return")}
        </Button>
      )}
    </Show>
  )
}
