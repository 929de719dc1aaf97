/** A conversation as one text, for whoever sums it up. */
import type { ToolContent } from "../../llm/ToolOutput.ts"
import { named } from "../../session/message/attachedText.ts"
import * as SessionMessage from "../../session/next/SessionMessage.ts"

const MAX_OUTPUT = 2000

const shortened = (text: string) => (text.length > MAX_OUTPUT ? `${text.slice(0, MAX_OUTPUT)} [...]` : text)

const contentText = (content: ReadonlyArray<ToolContent>) =>
  content.map((part) => (part.type === "text" ? part.text : `[${part.mime}: ${part.name ?? "file"}]`)).join("\n")

const outcome = ({ state }: SessionMessage.AssistantTool): ReadonlyArray<string> => {
  if (state.status === "completed") {
    const text = state.content.length > 0 ? contentText(state.content) : JSON.stringify(state.structured)
    return [`[Tool result]: ${shortened(text)}`]
  }
  return state.status === "error" ? [`[Tool error]: ${state.error.message}`] : []
}

const itemLines = (item: SessionMessage.AssistantContent): ReadonlyArray<string> => {
  if (item.type === "text") return [`[Assistant]: ${item.text}`]
  if (item.type === "reasoning") return item.text ? [`[Assistant reasoning]: ${item.text}`] : []
  const { state } = item
  const input = state.status === "pending" ? state.input : JSON.stringify(state.input)
  return [`[Assistant tool call]: ${item.name}(${input})`, ...outcome(item)]
}

/** Files that are texts were part of what the user said. */
const fileLine = ({ mime, name, uri }: NonNullable<SessionMessage.User["files"]>[number]) =>
  named(mime, name ?? uri.slice(0, 100))

/** Nothing for what models needn't know of. */
export const serialize = (message: SessionMessage.Message): string =>
  SessionMessage.Message.match(message, {
    user: ({ text, files = [] }) => [`[User]: ${text}`, ...files.map(fileLine)].join("\n"),
    assistant: ({ content }) => content.flatMap(itemLines).join("\n"),
    system: ({ text }) => `[System update]: ${text}`,
    synthetic: ({ text }) => `[Synthetic context]: ${text}`,
    shell: ({ command, output }) => `[Shell]: ${command}\n${shortened(output)}`,
    "agent-switched": () => "",
    "model-switched": () => "",
    compaction: () => "",
  })
