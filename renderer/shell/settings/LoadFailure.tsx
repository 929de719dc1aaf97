import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Button } from "../../session-ui/kit/Button.tsx"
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
      <Button quiet onClick={() => void props.onRetry()}>
        {props.t("shell.settings.runtime.retry")}
      </Button>
    </Notice>
  )
}
