import { Show } from "solid-js"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { AgentThinking } from "./AgentThinking.tsx"
import type { AgentThinkingSignal } from "./AgentThinkingTracker.ts"
import { isAgentThinkingVisible, thinkingLine } from "./agentThinkingView.ts"

interface ThinkingProps {
  readonly signal: AgentThinkingSignal | undefined
  /** Whether the page's run goes on. */
  readonly active: boolean
  /** Whether the page does something that people asked for. */
  readonly busy?: boolean
  readonly t: VanteloTranslator
}

/** What the agent is doing, from its first news on. */
export const Thinking = (props: ThinkingProps) => (
  <Show when={props.signal}>
    {(signal) => (
      <AgentThinking
        active={isAgentThinkingVisible(signal(), props.active, props.busy)}
        {...thinkingLine(signal(), props.t)}
      />
    )}
  </Show>
)
