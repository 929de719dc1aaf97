import { randomUUID } from "node:crypto"
import type { Content, Finish, Refusal, Usage } from "../answers.ts"
import type { Asked } from "../conversation.ts"

export interface Ending {
  readonly finish: Finish
  readonly usage: Usage
}

/** An event of a stream. One with a `type` is sent under that name. */
export type StreamEvent = object & { readonly type?: string }

/** The events of one answer. */
export interface Writer {
  readonly start: () => ReadonlyArray<StreamEvent>
  readonly content: (content: Content) => ReadonlyArray<StreamEvent>
  readonly end: () => ReadonlyArray<StreamEvent | "[DONE]">
}

export interface Protocol {
  /** The addresses of its requests. A group `model` or `stream` tells what others say in their bodies. */
  readonly path: RegExp
  /** How a stream looks, if it isn't one of server-sent events. */
  readonly stream?: { readonly type: string; readonly frame: (event: StreamEvent) => Uint8Array }
  readonly read: (body: any) => Asked
  /** `body` is the request, which can ask for more or less. */
  readonly write: (model: string, ending: Ending, body: any) => Writer
  /** The answer for clients that want no stream. */
  readonly whole: (model: string, contents: ReadonlyArray<Content>, ending: Ending, body: any) => object
  /** Also sent as an event, when a stream fails. */
  readonly refusal: (refusal: Refusal) => StreamEvent
}

/** Models send their words and arguments bit by bit. */
export const pieces = (text: string): ReadonlyArray<string> => text.match(/.{1,12}/gsu) ?? []

/** Never the same twice, not even when a later server goes on with the conversation. */
export const identifier = (prefix: string): string => `${prefix}_${randomUUID().replaceAll("-", "").slice(0, 20)}`
