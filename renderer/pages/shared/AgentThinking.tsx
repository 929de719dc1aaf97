import { createEffect, createSignal, Show, untrack } from "solid-js"
import { flag, marked } from "../../session-ui/kit/flag.ts"

const FADE_OUT_MS = 320

/** A thought arrives as its last 72 characters: one of that length has lost its start. */
const windowLength = 72

interface AgentThinkingProps {
  readonly active: boolean
  readonly label: string
  readonly text?: string | undefined
  /** The text is the end of what the agent is thinking: it begins anywhere, so its start fades. All else is read whole. */
  readonly isThought: boolean
}

/** One line that shows what the agent is doing, and fades when its turn is over. */
export function AgentThinking(props: AgentThinkingProps) {
  const [mounted, setMounted] = createSignal(untrack(() => props.active))
  createEffect(
    () => props.active,
    (active) => {
      if (active) setMounted(true)
      const timer = active ? undefined : setTimeout(() => setMounted(false), FADE_OUT_MS)
      return () => clearTimeout(timer)
    },
  )
  return (
    <Show when={mounted()}>
      <p
        class="thinking"
        data-thought={marked(props.isThought)}
        data-fading={marked(!props.active)}
        aria-busy={flag(props.active)}
      >
        <b>{props.label}</b>
        <Show when={props.text}>
          {(text) => (
            <span data-cut={marked(props.isThought && text().length >= windowLength)}>
              <bdi>{text()}</bdi>
            </span>
          )}
        </Show>
      </p>
    </Show>
  )
}
