/** Remembers which blocks of an answer are open, so that each begins before its first piece and ends before the answer does. */
import type { ProviderMetadata } from "../Content.ts"
import { contentBlockID } from "../identifiers.ts"
import { type EventOf, LLMEvent } from "../LLMEvent.ts"

export interface LifecycleState {
  readonly stepStarted: boolean
  readonly text: ReadonlySet<string>
  readonly reasoning: ReadonlySet<string>
}

/** Every operation appends to it. */
type Events = Array<LLMEvent>
type Kind = "text" | "reasoning"

export const initial = (): LifecycleState => ({ stepStarted: false, text: new Set(), reasoning: new Set() })

const told = (id: string, providerMetadata: ProviderMetadata | undefined) => ({
  id: contentBlockID(id),
  ...(providerMetadata && { providerMetadata }),
})

const starts = { text: LLMEvent.textStart, reasoning: LLMEvent.reasoningStart } as const
const deltas = { text: LLMEvent.textDelta, reasoning: LLMEvent.reasoningDelta } as const
const ends = { text: LLMEvent.textEnd, reasoning: LLMEvent.reasoningEnd } as const

export const stepStart = (state: LifecycleState, events: Events): LifecycleState => {
  if (state.stepStarted) return state
  events.push(LLMEvent.stepStart({ index: 0 }))
  return { ...state, stepStarted: true }
}

const open =
  (kind: Kind) =>
  (state: LifecycleState, events: Events, id: string, metadata?: ProviderMetadata): LifecycleState => {
    if (state[kind].has(id)) return state
    const started = stepStart(state, events)
    events.push(starts[kind](told(id, metadata)))
    return { ...started, [kind]: new Set(state[kind]).add(id) }
  }

const grow =
  (kind: Kind) =>
  (state: LifecycleState, events: Events, id: string, text: string, metadata?: ProviderMetadata): LifecycleState => {
    const opened = open(kind)(state, events, id, metadata)
    events.push(deltas[kind]({ ...told(id, metadata), text }))
    return opened
  }

const close =
  (kind: Kind) =>
  (state: LifecycleState, events: Events, id: string, metadata?: ProviderMetadata): LifecycleState => {
    if (!state[kind].has(id)) return state
    const started = stepStart(state, events)
    events.push(ends[kind](told(id, metadata)))
    return { ...started, [kind]: new Set([...state[kind]].filter((other) => other !== id)) }
  }

export const textDelta = grow("text")
export const textEnd = close("text")
export const reasoningStart = open("reasoning")
export const reasoningDelta = grow("reasoning")
export const reasoningEnd = close("reasoning")

export const closeOpenBlocks = (state: LifecycleState, events: Events): LifecycleState => {
  for (const id of state.reasoning) events.push(ends.reasoning(told(id, undefined)))
  for (const id of state.text) events.push(ends.text(told(id, undefined)))
  return { ...state, text: new Set(), reasoning: new Set() }
}

type Ending = Omit<EventOf<"finish">, "type">

export const finish = (state: LifecycleState, events: Events, ending: Ending): LifecycleState => {
  const closed = closeOpenBlocks(stepStart(state, events), events)
  events.push(LLMEvent.stepFinish({ index: 0, ...ending }), LLMEvent.finish(ending))
  return { ...closed, stepStarted: false }
}
