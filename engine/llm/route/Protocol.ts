/** What a provider's language is: how it wants to be asked, and how its answer is read. */
import { type Effect, Schema } from "effect"
import type { LLMError } from "../LLMError.ts"
import type { LLMEvent } from "../LLMEvent.ts"
import type { LLMRequest } from "../LLMRequest.ts"

export interface ProtocolBody<Body> {
  /** What is sent is encoded with it. Its fields are the protocol's own: nobody may lay others over them. */
  readonly schema: Schema.Codec<Body, unknown>
  readonly from: (request: LLMRequest) => Effect.Effect<Body, LLMError>
}

export type Step<State> = readonly [state: State, events: ReadonlyArray<LLMEvent>]

export interface ProtocolStream<Event, State, Frame> {
  /** Reads one frame. */
  readonly event: Schema.Codec<Event, Frame>
  readonly initial: (request: LLMRequest) => State
  readonly step: (state: State, event: Event) => Effect.Effect<Step<State>, LLMError>
  /** Nothing is read after such an event. */
  readonly terminal?: ((event: Event) => boolean) | undefined
  /**
   * What is left to say when the frames end, in order or not. A finish belongs there only if the provider has reported one: without
   * it, an answer that broke off in the middle would pass for a whole one.
   */
  readonly onHalt?: ((state: State) => ReadonlyArray<LLMEvent>) | undefined
}

export interface Protocol<Body, Event, State, Frame = string> {
  readonly id: string
  readonly body: ProtocolBody<Body>
  readonly stream: ProtocolStream<Event, State, Frame>
}

export const make = <Body, Event, State, Frame = string>(
  protocol: Protocol<Body, Event, State, Frame>,
): Protocol<Body, Event, State, Frame> => protocol

/** For frames that are JSON texts. */
export const jsonEvent = <Event>(schema: Schema.Codec<Event, unknown>) => Schema.fromJsonString(schema)
