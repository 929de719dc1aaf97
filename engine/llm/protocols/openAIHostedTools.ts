/** Tools that OpenAI runs itself, and how their items tell of it. */
import { LLMEvent } from "../LLMEvent.ts"
import type { StreamItem } from "./openAIResponsesStream.ts"
import { present } from "./present.ts"

interface HostedTool {
  readonly name: string
  readonly input: (item: StreamItem) => unknown
}

const acting = (name: string): HostedTool => ({ name, input: ({ action }) => action ?? {} })

export const HOSTED_TOOLS = {
  web_search_call: acting("web_search"),
  web_search_preview_call: acting("web_search_preview"),
  file_search_call: { name: "file_search", input: ({ queries }) => ({ queries: queries ?? [] }) },
  code_interpreter_call: {
    name: "code_interpreter",
    input: ({ code, container_id }) => ({ code, container_id }),
  },
  computer_use_call: acting("computer_use"),
  image_generation_call: { name: "image_generation", input: () => ({}) },
  mcp_call: {
    name: "mcp",
    input: ({ server_label, name, arguments: input }) => ({ server_label, name, arguments: input }),
  },
  local_shell_call: acting("local_shell"),
} as const satisfies Readonly<Record<string, HostedTool>>

export const isHostedTool = (type: string): type is keyof typeof HOSTED_TOOLS => Object.hasOwn(HOSTED_TOOLS, type)

const resultOf = ({ status, results, outputs, output, error }: StreamItem) => {
  const told = present({ status: status ?? undefined, results, outputs, output, error: error ?? undefined })
  return error != null || status === "failed"
    ? ({ type: "error", value: told } as const)
    : ({ type: "json", value: told } as const)
}

export const hostedToolEvents = (type: keyof typeof HOSTED_TOOLS, item: StreamItem): ReadonlyArray<LLMEvent> => {
  const { name, input } = HOSTED_TOOLS[type]
  const id = item.id ?? type
  const common = { id, name, providerExecuted: true, providerMetadata: { openai: { itemId: id } } }
  return [
    LLMEvent.toolCall({ ...common, input: input(item) }),
    LLMEvent.toolResult({ ...common, result: resultOf(item) }),
  ]
}
