/** What a scripted model can answer. An answer is a list of steps, played in order. */
import type { Conversation } from "./conversation.ts"

export type Finish = "stop" | "tool-calls" | "length" | "content-filter"

export interface Usage {
  /** All tokens of the request, those from the cache included. */
  readonly input: number
  readonly output: number
  readonly cached: number
  readonly reasoning: number
}

/** What a model says. */
export type Content =
  | { readonly type: "text" | "reasoning"; readonly text: string }
  | { readonly type: "call"; readonly name: string; readonly input: string; readonly id: string | undefined }

export type Step =
  | Content
  | { readonly type: "finish"; readonly reason: Finish }
  | { readonly type: "usage"; readonly usage: Partial<Usage> }
  | { readonly type: "wait"; readonly until: Promise<unknown> }
  | { readonly type: "cut"; readonly how: Cut }
  | { readonly type: "failure"; readonly refusal: Refusal }

/**
 * `reset` and `hang-up` break the connection, `mid-line` ends the answer properly but within a line, `early` before its
 * last event.
 */
export type Cut = "reset" | "hang-up" | "mid-line" | "early"

export interface Refusal {
  readonly type: "refusal"
  readonly status: number
  readonly message: string
  readonly code: string
  readonly headers: Readonly<Record<string, string>>
  /** In place of the protocol's own error document. */
  readonly body: string | undefined
}

/** A plain text is an answer too. */
export type Answer = string | Step | Refusal | ReadonlyArray<Step | string>

type Answering = (conversation: Conversation) => Answer | Promise<Answer>

/** Rows of a condition and its answer, of which the first that fits counts, or a function. */
export type Script = Answering | ReadonlyArray<readonly [(conversation: Conversation) => boolean, Answer | Answering]>

export const text = (content: string): Step => ({ type: "text", text: content })
export const reasoning = (content: string): Step => ({ type: "reasoning", text: content })

/** A text as `input` is sent as it stands, such as JSON that breaks off. */
export const call = (name: string, input: object | string = {}, id?: string): Content & { readonly type: "call" } => ({
  type: "call",
  name,
  input: typeof input === "string" ? input : JSON.stringify(input),
  id,
})

/** Otherwise an answer ends with "tool-calls" if it has some, or else with "stop". */
export const finish = (reason: Finish): Step => ({ type: "finish", reason })

/** What is left out is estimated from the lengths. */
export const usage = (tokens: Partial<Usage>): Step => ({ type: "usage", usage: tokens })

/** Holds the answer open. Before any content, the client doesn't even get headers. */
export const waitFor = (until: Promise<unknown>): Step => ({ type: "wait", until })

/** Says nothing more until the client leaves. */
export const silence = (): Step => waitFor(new Promise(() => {}))

/** Before any content, the client gets no answer at all. */
export const cut = (how: Cut): Step => ({ type: "cut", how })

const refusals: Readonly<Record<number, Pick<Refusal, "message" | "code">>> = {
  401: { message: "Incorrect API key provided.", code: "invalid_api_key" },
  413: { message: "Request too large.", code: "request_too_large" },
  429: { message: "Rate limit reached.", code: "rate_limit_exceeded" },
  503: { message: "The model is overloaded.", code: "server_is_overloaded" },
}

/** `refuse(429, { headers: { "retry-after": "2" } })` */
export const refuse = (status: number, more: Partial<Omit<Refusal, "type" | "status">> = {}): Refusal => ({
  type: "refusal",
  status,
  message: "The request failed.",
  code: "error",
  headers: {},
  body: undefined,
  ...refusals[status],
  ...more,
})

/** The answer has begun, and then the provider reports this within the stream. */
export const fail = (refusal: Refusal): Step => ({ type: "failure", refusal })

export const contextOverflow = (limit = 8192): Refusal =>
  refuse(400, {
    message: `This model's maximum context length is ${limit} tokens. Please reduce the length of the messages.`,
    code: "context_length_exceeded",
  })

/** The user has just said something with these words in it. */
export const asks =
  (words: string) =>
  ({ prompt, results }: Conversation): boolean =>
    prompt.includes(words) && results.length === 0

/** This tool has just answered. */
export const returned =
  (tool: string) =>
  ({ results }: Conversation): boolean =>
    results.at(-1)?.name === tool

export const always = (): boolean => true
