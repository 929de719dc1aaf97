import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Notice } from "../../session-ui/kit/Notice.tsx"

interface LoadFailureProps {
  readonly text: string
  readonly t: VanteloTranslator
  readonly onRetry: () => Promise<void>
}

/** Stands for the content of a section that couldn't be read. */
export function LoadFailure(props: LoadFailureProps) {
  return (
    <Notice tone="danger">
      <span>{props.text}</span>
      <button type="button" class="button button--quiet" onClick={() => void props.onRetry()}>
        {props.t("shell.settings.runtime.retry")}
      </button>
    </Notice>
  )
}
