/** Copilot counts what a person has asked for, and not what an agent goes on with by itself. */
import { SYNTHETIC_ATTACHMENT_PROMPT } from "../../session/MessageV2.ts"

interface Part {
  readonly type?: string
  readonly text?: string
  readonly content?: unknown
}

interface Message {
  readonly role?: string
  readonly content?: unknown
}

export interface AboutRequest {
  readonly isFromAgent: boolean
  readonly hasPicture: boolean
}

const partsOf = ({ content }: Message | Part): ReadonlyArray<Part> =>
  Array.isArray(content) ? content.filter((part) => typeof part === "object" && part !== null) : []

const has = (message: Message | Part, type: string) => partsOf(message).some((part) => part.type === type)

/** The engine hands on the pictures of a tool as if the person had sent them. */
const isAttachment = (message: Message) =>
  message.content === SYNTHETIC_ATTACHMENT_PROMPT ||
  partsOf(message).some(({ type, text }) => /^(input_)?text$/.test(type ?? "") && text === SYNTHETIC_ATTACHMENT_PROMPT)

const isFromPerson = (message: Message | undefined) => message?.role === "user" && !isAttachment(message)

const aboutMessages = (messages: ReadonlyArray<Message>, picture: string): AboutRequest => ({
  isFromAgent: !isFromPerson(messages.at(-1)),
  hasPicture: messages.some((message) => has(message, picture)),
})

/** Anthropic's protocol has the results of tools among the words of the person. */
const aboutAnthropic = (messages: ReadonlyArray<Message>): AboutRequest => {
  const last = messages.at(-1)
  const isAsked = isFromPerson(last) && partsOf(last ?? {}).some(({ type }) => type !== "tool_result")
  const showsPicture = (part: Part) => part.type === "image" || (part.type === "tool_result" && has(part, "image"))
  return { isFromAgent: !isAsked, hasPicture: messages.some((message) => partsOf(message).some(showsPicture)) }
}

export const aboutRequest = (url: URL, body: unknown): AboutRequest => {
  try {
    const { messages, input } = JSON.parse(String(body))
    if (messages && url.pathname.includes("completions")) return aboutMessages(messages, "image_url")
    if (input) return aboutMessages(input, "input_image")
    if (messages) return aboutAnthropic(messages)
  } catch {
    // A request without such a body, for example for a list.
  }
  return { isFromAgent: false, hasPicture: false }
}
