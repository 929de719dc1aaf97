/** What a model server is asked, in one form for every protocol. */
import type { IncomingHttpHeaders } from "node:http"

export interface ToolCall {
  readonly id: string
  readonly name: string
  /** The text as it came, if it is no JSON. */
  readonly input: unknown
}

export interface ToolResult extends ToolCall {
  readonly output: string
}

export interface Message {
  readonly role: "user" | "assistant"
  readonly text: string
  readonly calls: ReadonlyArray<ToolCall>
  readonly results: ReadonlyArray<ToolResult>
}

export interface Conversation {
  /** The engine also asks for titles and for summaries of long histories. Neither offers tools. */
  readonly purpose: "turn" | "title" | "compaction"
  /** Counts how often exactly this was asked: a client that tries again comes with 2. */
  readonly attempt: number
  readonly model: string
  readonly system: string
  readonly messages: ReadonlyArray<Message>
  /** The names of the tools on offer. */
  readonly tools: ReadonlyArray<string>
  /** The newest text of the user. */
  readonly prompt: string
  /** What the tools have answered since, in order. */
  readonly results: ReadonlyArray<ToolResult>
  readonly headers: IncomingHttpHeaders
  /** The request as the protocol writes it. */
  readonly body: any
}

/** What a protocol finds in the body of a request. */
export type Asked = Pick<Conversation, "system" | "messages" | "tools">

/** Builds messages from the entries of a body, in which a result knows no more than the id of its call. */
export class MessageList {
  readonly messages: Array<Message> = []
  readonly #calls = new Map<string, ToolCall>()

  say(role: Message["role"], text: string, calls: ReadonlyArray<ToolCall> = []): void {
    for (const call of calls) this.#calls.set(call.id, call)
    this.messages.push({ role, text, calls, results: [] })
  }

  result(id: string, output: string): void {
    const call = this.#calls.get(id) ?? { id, name: "unknown", input: undefined }
    this.messages.push({ role: "user", text: "", calls: [], results: [{ ...call, output }] })
  }
}

export const parsed = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

/** The text of a content, which is either plain or a list of parts. */
export const textOf = (content: unknown): string => {
  if (typeof content === "string") return content
  if (!Array.isArray(content)) return ""
  return content.flatMap((part) => (typeof part?.text === "string" ? [part.text] : [])).join("\n")
}

const purposeOf = ({ system, messages, tools }: Asked, prompt: string): Conversation["purpose"] => {
  if (messages.some(({ text }) => text.startsWith("Generate a title for this conversation:"))) return "title"
  const isSummary = tools.length === 0 && /anchored (context )?summar/i.test(system || prompt)
  return isSummary ? "compaction" : "turn"
}

export const describe = (asked: Asked): Pick<Conversation, "purpose" | "prompt" | "results"> => {
  const newest = asked.messages.findLastIndex(({ role, text }) => role === "user" && text !== "")
  const prompt = asked.messages[newest]?.text ?? ""
  const results = asked.messages.slice(newest + 1).flatMap((message) => message.results)
  return { purpose: purposeOf(asked, prompt), prompt, results }
}
