/** What the engine keeps of a tool's result, whoever ran the tool. */
import { Predicate, Schema } from "effect"
import type { EventOf } from "../../llm/LLMEvent.ts"
import { FilePart } from "../../session/record/FilePart.ts"
import type { ToolOutput } from "./ToolCalls.ts"

const isFile = Schema.is(FilePart)

const recordOr = <A>(value: unknown, other: A) =>
  Predicate.isObject(value) && !Array.isArray(value) ? (value as Readonly<Record<string, unknown>>) : other

export const toolResultOutput = ({ name, result }: Pick<EventOf<"toolResult">, "name" | "result">): ToolOutput => {
  const { value } = result
  const { title, metadata, output, attachments } = recordOr(value, {} as Readonly<Record<string, unknown>>)
  if (typeof output === "string") {
    return {
      title: typeof title === "string" ? title : name,
      metadata: recordOr(metadata, {}),
      output,
      ...(Array.isArray(attachments) && { attachments: attachments.filter(isFile) }),
    }
  }
  return {
    title: name,
    metadata: result.type === "json" ? recordOr(value, {}) : {},
    output: typeof value === "string" ? value : (JSON.stringify(value) ?? ""),
  }
}
