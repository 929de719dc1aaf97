import { Show } from "solid-js"
import type { TranslationKey, VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Notice } from "../../session-ui/kit/Notice.tsx"

interface ComplaintProps {
  readonly about: TranslationKey | undefined
  readonly line?: boolean
  readonly floating?: boolean
  readonly t: VanteloTranslator
}

/** Why something came to nothing that people asked for, until they try again. */
export const Complaint = (props: ComplaintProps) => (
  <Show when={props.about}>
    {(key) => (
      <Notice {...props} tone="danger">
        {props.t(key())}
      </Notice>
    )}
  </Show>
)
