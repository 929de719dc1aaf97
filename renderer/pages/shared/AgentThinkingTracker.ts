import { createSignal, onSettled, type Accessor } from "solid-js"
import type { AgentThinkingEvent } from "@vantelo/contracts/agentEvents"
import type { VanteloAgentThinking } from "../../bridge/VanteloBridge.ts"

/** What the agent is doing right now. A preview holds the phase alone. */
export type AgentThinkingSignal = Pick<AgentThinkingEvent, "phase"> &
  Partial<Pick<AgentThinkingEvent, "at" | "tool" | "progress" | "text" | "obstacle">>

export interface AgentThinkingTracker {
  /** Nothing before the first event or preview. */
  readonly signal: Accessor<AgentThinkingSignal | undefined>
  /** Says what will happen next before the agent's own news arrive. */
  readonly preview: (phase: AgentThinkingSignal["phase"]) => void
}

interface AgentThinkingOptions {
  /** Without it only previews are shown. */
  readonly service: VanteloAgentThinking | undefined
  readonly projectId: string
  readonly onError?: () => void
}

/** Follows the agent of one project for as long as the component lives that makes the tracker. */
export const createAgentThinkingTracker = (options: AgentThinkingOptions): AgentThinkingTracker => {
  const [signal, setSignal] = createSignal<AgentThinkingSignal>()
  const follow = ({ phase, at, tool, progress, text, obstacle }: AgentThinkingEvent) => {
    const details = { at, ...(tool && { tool }), ...(progress && { progress }), ...(text !== undefined && { text }) }
    setSignal({ phase, ...details, ...(obstacle && { obstacle }) })
  }
  onSettled(() => options.service?.subscribe(options.projectId, follow, () => options.onError?.()))
  return { signal, preview: (phase) => void setSignal({ phase }) }
}
