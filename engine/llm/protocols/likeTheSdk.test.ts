import { createAnthropic } from "@ai-sdk/anthropic"
import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import { jsonSchema, type ModelMessage, stepCountIs, streamText, tool } from "ai"
import { assert, it } from "vitest"
import { asks, call, reasoning, returned } from "../../testing/answers.ts"
import * as ScriptedModel from "../../testing/ScriptedModel.ts"
import * as Auth from "../Auth.ts"
import { SystemPart } from "../Content.ts"
import { LLMResponse } from "../LLMResponse.ts"
import { Message } from "../Message.ts"
import { GenerationOptions } from "../Options.ts"
import { listen } from "../testing/listen.ts"
import { requestOf } from "../testing/plainRoute.ts"
import { ToolChoice, ToolDefinition } from "../Tool.ts"
import * as AnthropicMessages from "./AnthropicMessages.ts"
import * as OpenAIChat from "./OpenAIChat.ts"

const weather = {
  name: "weather",
  description: "Tells the weather",
  inputSchema: { type: "object" as const, properties: { city: { type: "string" } } },
}

const answers = [
  [asks("weather"), [reasoning("I should look."), "Let me look.", call("weather", { city: "罗马" }), call("weather")]],
  [returned("weather"), "It is sunny."],
] as const

const languages = [
  {
    route: OpenAIChat.route.with({ auth: Auth.bearer("key") }),
    sdk: (baseURL: string) =>
      createOpenAICompatible({ name: "openai", baseURL, apiKey: "key", includeUsage: true })("m"),
  },
  {
    route: AnthropicMessages.route.with({ auth: Auth.header("x-api-key", "key") }),
    sdk: (baseURL: string) => createAnthropic({ baseURL, apiKey: "key" })("m"),
  },
]

const question = "What is the weather?"

/** Asks, runs the tools, and asks again. */
const askTwice = async (route: (typeof languages)[number]["route"], baseURL: string) => {
  const fields = {
    system: SystemPart.content("Be brief"),
    messages: [Message.user(question)],
    tools: [new ToolDefinition(weather)],
    toolChoice: ToolChoice.make("auto"),
    generation: new GenerationOptions({ temperature: 0.5, maxTokens: 100 }),
    cache: "none",
  } as const
  const request = requestOf(route.with({ endpoint: { baseURL } }), fields)
  const first = LLMResponse.fromEvents((await listen(request)).events)!
  const results = first.toolCalls.map(
    ({ id, name }) => ({ type: "tool-result", id, name, result: { type: "text", value: "sunny" } }) as const,
  )
  const messages = [...fields.messages, first.message, Message.make({ role: "tool", content: results })]
  return listen(requestOf(route.with({ endpoint: { baseURL } }), { ...fields, messages }))
}

/** Without what differs from one answer to the next, and a switch that only the SDK knows. */
const comparable = (body: unknown): unknown =>
  JSON.parse(JSON.stringify(body).replaceAll(/"(toolu|call|signature)_\w+"/g, '"id"'), (key, value) =>
    key === "eager_input_streaming" ? undefined : value,
  )

it.for(languages)("$route.id: asks and hears the same as the model SDK", async ({ route, sdk }) => {
  await using model = await ScriptedModel.open(answers)
  const { events, text, failure } = await askTwice(route, model.baseURL)
  assert.deepStrictEqual([text, failure, events.at(-1)?.type], ["It is sunny.", undefined, "finish"])
  const messages: ReadonlyArray<ModelMessage> = [{ role: "user", content: question }]
  const theirs = streamText({
    model: sdk(model.baseURL),
    system: "Be brief",
    messages: [...messages],
    temperature: 0.5,
    maxOutputTokens: 100,
    stopWhen: stepCountIs(2),
    tools: { weather: tool({ ...weather, inputSchema: jsonSchema(weather.inputSchema), execute: () => "sunny" }) },
  })
  assert.strictEqual(await theirs.text, text)
  const bodies = model.requests.map(({ body }) => comparable(body))
  assert.deepStrictEqual(bodies.slice(0, 2), bodies.slice(2))
})
