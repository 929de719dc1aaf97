/** The two forms of a tool's answer: as the model sees it, and as the engine keeps it. */
import { Schema } from "effect"

export const ToolContent = Schema.Union([
  Schema.Struct({ type: Schema.tag("text"), text: Schema.String }),
  Schema.Struct({
    type: Schema.tag("file"),
    /** In practice a data URL. */
    uri: Schema.String,
    mime: Schema.String,
    name: Schema.optional(Schema.String),
  }),
])
export type ToolContent = typeof ToolContent.Type

const resultSchema = Schema.Union([
  Schema.Struct({ type: Schema.tag("json"), value: Schema.Unknown }),
  Schema.Struct({ type: Schema.tag("text"), value: Schema.Unknown }),
  Schema.Struct({ type: Schema.tag("error"), value: Schema.Unknown }),
  Schema.Struct({ type: Schema.tag("content"), value: Schema.Array(ToolContent) }),
]).annotate({ identifier: "LLM.ToolResult" })

export type ToolResultValue = typeof resultSchema.Type
const isResultValue = Schema.is(resultSchema)

export const ToolResultValue = {
  schema: resultSchema,
  is: isResultValue,

  /** A value that already has the form stays as it is, whatever type is asked for. */
  make: (value: unknown, type: ToolResultValue["type"] = "json"): ToolResultValue => {
    if (isResultValue(value)) return value
    if (type !== "content") return { type, value }
    return { type, value: Array.isArray(value) ? value : [] }
  },
}

const outputSchema = Schema.Struct({
  /** For machines. */
  structured: Schema.Unknown,
  /** What the model is shown. */
  content: Schema.Array(ToolContent),
}).annotate({ identifier: "LLM.ToolOutput" })

export type ToolOutput = typeof outputSchema.Type

const asText = (value: unknown) => (typeof value === "string" ? value : (JSON.stringify(value) ?? String(value)))

export const ToolOutput = {
  schema: outputSchema,

  make: (structured: unknown, content: ReadonlyArray<ToolContent> = []): ToolOutput => ({ structured, content }),

  /** An error is no output. */
  fromResultValue: (result: ToolResultValue): ToolOutput | undefined => {
    if (result.type === "json") return ToolOutput.make(result.value)
    if (result.type === "text") return ToolOutput.make({}, [{ type: "text", text: asText(result.value) }])
    return result.type === "content" ? ToolOutput.make({}, result.value) : undefined
  },

  /** The structured value travels only if there is nothing to show. */
  toResultValue: ({ structured, content }: ToolOutput): ToolResultValue => {
    const [first] = content
    if (!first) return { type: "json", value: structured }
    if (content.length === 1 && first.type === "text") return { type: "text", value: first.text }
    return { type: "content", value: content }
  },
}
