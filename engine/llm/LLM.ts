/** Questions to a model, in few words: `LLM.generate(LLM.request({ model, prompt: "Hello" }))`. */
import { Effect, Schema } from "effect"
import { SystemPart } from "./Content.ts"
import { InvalidProviderOutput, LLMError } from "./LLMError.ts"
import { LLMRequest } from "./LLMRequest.ts"
import type { LLMResponse } from "./LLMResponse.ts"
import { Message, type MessageInput } from "./Message.ts"
import { GenerationOptions, HttpOptions } from "./Options.ts"
import { generate } from "./route/LLMClient.ts"
import { type JsonSchema, ToolChoice, ToolDefinition } from "./Tool.ts"
import * as Tool from "./tools/Tool.ts"

export { generate, stream } from "./route/LLMClient.ts"

type Fields = ConstructorParameters<typeof LLMRequest>[0]
type Plain = Pick<Fields, "id" | "model" | "providerOptions" | "responseFormat" | "cache" | "metadata">

export interface RequestInput extends Plain {
  readonly system?: Parameters<typeof SystemPart.content>[0]
  /** Comes after all messages. */
  readonly prompt?: Parameters<typeof Message.user>[0] | undefined
  readonly messages?: ReadonlyArray<Message | MessageInput> | undefined
  readonly tools?: ReadonlyArray<ConstructorParameters<typeof ToolDefinition>[0]> | undefined
  readonly toolChoice?: Parameters<typeof ToolChoice.make>[0] | undefined
  readonly generation?: ConstructorParameters<typeof GenerationOptions>[0] | undefined
  readonly http?: ConstructorParameters<typeof HttpOptions>[0] | undefined
}

export const request = (input: RequestInput): LLMRequest => {
  const { system, prompt, messages = [], tools = [], toolChoice, generation, http, ...rest } = input
  return new LLMRequest({
    ...rest,
    system: SystemPart.content(system),
    messages: [...messages.map(Message.make), ...(prompt === undefined ? [] : [Message.user(prompt)])],
    tools: tools.map((tool) => ToolDefinition.make(tool)),
    ...(toolChoice !== undefined && { toolChoice: ToolChoice.make(toolChoice) }),
    ...(generation && { generation: GenerationOptions.make(generation) }),
    ...(http && { http: HttpOptions.make(http) }),
  })
}

export const GENERATE_OBJECT_TOOL_NAME = "give_result"
export const GENERATE_OBJECT_TOOL_DESCRIPTION = "Takes the result. Call it once, with all that was asked for."

export interface GenerateObjectResponse<A> {
  readonly object: A
  readonly response: LLMResponse
}

/** The form of a value. */
export type Wanted<A> = { readonly schema: Schema.Codec<A, unknown> } | { readonly jsonSchema: JsonSchema }

const unusable = (problem: string) => {
  const reason = new InvalidProviderOutput({ message: `generateObject: ${problem}` })
  return new LLMError({ module: "LLM", method: "generateObject", reason })
}

const toolFor = <A>(wanted: Wanted<A>): Tool.Tool => {
  const description = GENERATE_OBJECT_TOOL_DESCRIPTION
  return "schema" in wanted
    ? Tool.make({ description, parameters: wanted.schema, success: Schema.Unknown, execute: () => Effect.void })
    : Tool.make({ description, jsonSchema: wanted.jsonSchema, execute: () => Effect.void })
}

/** A value of the wanted form: the model is made to hand it to a tool. Nobody checks it against plain JSON Schema. */
export const generateObject = Effect.fn("LLM.generateObject")(function* <A = unknown>(
  options: RequestInput & Wanted<A>,
) {
  const { schema: _, jsonSchema: __, ...asked } = { schema: undefined, jsonSchema: undefined, ...options }
  const tool = toolFor<A>(options)
  const name = GENERATE_OBJECT_TOOL_NAME
  const tools = Tool.toDefinitions({ [name]: tool })
  const response = yield* generate(request({ ...asked, tools, toolChoice: ToolChoice.named(name) }))
  const call = response.toolCalls.find((made) => made.name === name)
  if (!call) return yield* unusable(`model did not call the forced \`${name}\` tool`)
  const object: A = yield* Effect.mapError(tool._decode(call.input), ({ error, message }) =>
    unusable(`tool input failed schema decode: ${error instanceof Error ? error.message : message}`),
  )
  return { object, response } satisfies GenerateObjectResponse<A>
})
