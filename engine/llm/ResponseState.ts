/** Folds the events of a stream into a message. Events out of order are recorded, and change what they can. */
import { Chunk } from "effect"
import {
  type ContentPart,
  type ProviderMetadata,
  ReasoningPart,
  TextPart,
  ToolCallPart,
  ToolResultPart,
} from "./Content.ts"
import type { EventOf, FinishReason, LLMEvent } from "./LLMEvent.ts"
import { Message } from "./Message.ts"
import type { Usage } from "./Usage.ts"

/** A text or reasoning block, and where its part stands in the message. */
interface Block {
  readonly contentIndex: number
  readonly text: string
  readonly providerMetadata: ProviderMetadata | undefined
}

interface ToolInput {
  readonly name: string
  readonly text: string
  readonly providerMetadata: ProviderMetadata | undefined
}

/** A response that is still growing. */
export interface ResponseState {
  readonly message: Message
  readonly events: Chunk.Chunk<LLMEvent>
  /** The latest that was reported, never a sum. */
  readonly usage: Usage | undefined
  readonly finishReason: FinishReason | undefined
  readonly textParts: ReadonlyMap<string, Block>
  readonly reasoningParts: ReadonlyMap<string, Block>
  readonly toolInputs: ReadonlyMap<string, ToolInput>
}

export const empty = (): ResponseState => ({
  message: Message.assistant([]),
  events: Chunk.empty(),
  usage: undefined,
  finishReason: undefined,
  textParts: new Map(),
  reasoningParts: new Map(),
  toolInputs: new Map(),
})

export const usageOf = (event: LLMEvent): Usage | undefined => ("usage" in event ? event.usage : undefined)

const appendEvent = (state: ResponseState, event: LLMEvent): ResponseState => ({
  ...state,
  events: Chunk.append(state.events, event),
  usage: usageOf(event) ?? state.usage,
  finishReason: finishReasonAfter(state, event),
})

const finishReasonAfter = ({ finishReason }: ResponseState, event: LLMEvent) => {
  if (event.type === "finish") return event.reason
  return event.type === "provider-error" ? (finishReason ?? "error") : finishReason
}

const withContent = (state: ResponseState, index: number, part: ContentPart): ResponseState => {
  const content = [...state.message.content]
  content[index] = part
  return { ...state, message: Message.assistant(content) }
}

const appendPart = (state: ResponseState, part: ContentPart) => withContent(state, state.message.content.length, part)

const kinds = {
  text: { blocks: "textParts", part: TextPart },
  reasoning: { blocks: "reasoningParts", part: ReasoningPart },
} as const

interface BlockEvent {
  readonly id: string
  readonly text?: string
  readonly providerMetadata?: ProviderMetadata | undefined
}

/** Blocks open with whatever comes first of them. */
const growBlock = (state: ResponseState, kind: keyof typeof kinds, { id, text = "", ...event }: BlockEvent) => {
  const { blocks, part } = kinds[kind]
  const known = state[blocks].get(id)
  const providerMetadata = event.providerMetadata ?? known?.providerMetadata
  const contentIndex = known?.contentIndex ?? state.message.content.length
  const block = { contentIndex, text: (known?.text ?? "") + text, providerMetadata }
  const grown = withContent(state, contentIndex, part.make({ text: block.text, providerMetadata }))
  return { ...grown, [blocks]: new Map(state[blocks]).set(id, block) }
}

const recordInput = (state: ResponseState, id: string, input: ToolInput): ResponseState => ({
  ...state,
  toolInputs: new Map(state.toolInputs).set(id, input),
})

const growInput = (state: ResponseState, { id, name, text }: EventOf<"toolInputDelta">) => {
  const known = state.toolInputs.get(id)
  return recordInput(state, id, {
    name: known?.name ?? name,
    text: (known?.text ?? "") + text,
    providerMetadata: known?.providerMetadata,
  })
}

const closeInput = (state: ResponseState, { id, name, providerMetadata }: EventOf<"toolInputEnd">) => {
  const known = state.toolInputs.get(id)
  const metadata = providerMetadata ?? known?.providerMetadata
  return recordInput(state, id, { name, text: known?.text ?? "", providerMetadata: metadata })
}

type Reducers = {
  readonly [Type in LLMEvent["type"]]?: (
    state: ResponseState,
    event: Extract<LLMEvent, { readonly type: Type }>,
  ) => ResponseState
}

const reducers: Reducers = {
  "text-start": (state, event) => (state.textParts.has(event.id) ? state : growBlock(state, "text", event)),
  "text-delta": (state, event) => growBlock(state, "text", event),
  "text-end": (state, event) => (state.textParts.has(event.id) ? growBlock(state, "text", event) : state),
  "reasoning-start": (state, event) =>
    state.reasoningParts.has(event.id) ? state : growBlock(state, "reasoning", event),
  "reasoning-delta": (state, event) => growBlock(state, "reasoning", event),
  "reasoning-end": (state, event) =>
    state.reasoningParts.has(event.id) ? growBlock(state, "reasoning", event) : state,
  "tool-input-start": (state, { id, name, providerMetadata }) =>
    recordInput(state, id, { name, text: "", providerMetadata }),
  "tool-input-delta": growInput,
  "tool-input-end": closeInput,
  "tool-call": (state, event) => appendPart(state, ToolCallPart.make(event)),
  "tool-result": (state, event) => appendPart(state, ToolResultPart.make(event)),
}

export const reduce = (state: ResponseState, event: LLMEvent): ResponseState => {
  const reducer = reducers[event.type] as ((state: ResponseState, event: LLMEvent) => ResponseState) | undefined
  const appended = appendEvent(state, event)
  return reducer ? reducer(appended, event) : appended
}
