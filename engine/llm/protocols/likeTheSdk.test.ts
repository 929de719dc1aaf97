import { jsonSchema, type ModelMessage, stepCountIs, streamText, tool } from "ai"
import { assert, it } from "vitest"
import { asks, call, reasoning, returned } from "../../testing/answers.ts"
import * as ScriptedModel from "../../testing/ScriptedModel.ts"
import { SystemPart } from "../Content.ts"
import { LLMResponse } from "../LLMResponse.ts"
import { Message } from "../Message.ts"
import { GenerationOptions } from "../Options.ts"
import { type Language, languages } from "../testing/languages.ts"
import { listen } from "../testing/listen.ts"
import { requestOf } from "../testing/plainRoute.ts"
import { ToolChoice, ToolDefinition } from "../Tool.ts"

const weather = {
  name: "weather",
  description: "Tells the weather",
  inputSchema: { type: "object" as const, properties: { city: { type: "string" } } },
}

const theirWeather = { ...weather, inputSchema: jsonSchema(weather.inputSchema), execute: () => "sunny" }

const answers = [
  [asks("weather"), [reasoning("I should look."), "Let me look.", call("weather", { city: "罗马" }), call("weather")]],
  [returned("weather"), "It is sunny."],
] as const

const question = "What is the weather?"
const picture = { mediaType: "image/png", data: "AAEC" }

/** Asks, runs the tools, and asks again. */
const askTwice = async ({ route, options }: Language, baseURL: string) => {
  const fields = {
    system: SystemPart.content("Be brief"),
    messages: [Message.user([Message.text(question), { type: "media", ...picture }])],
    tools: [new ToolDefinition(weather)],
    toolChoice: ToolChoice.make("auto"),
    generation: new GenerationOptions({ temperature: 0.5, maxTokens: 100 }),
    providerOptions: options,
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

/** What only one of them says, for the same effect. */
const ownWords = new Set(["eager_input_streaming", "stream", "modelId", "status"])

/** Some things can be said in two ways, and some go without saying. */
const plain = (key: string, value: any) => {
  if (ownWords.has(key) || value === "response.create") return undefined
  if (value?.type === "reasoning" || /^function(?:Call|Response)$/.test(key)) return { ...value, id: undefined }
  const { parametersJsonSchema: parameters, ...declaration } = value ?? {}
  if (parameters) return { ...declaration, parameters }
  return value?.[0]?.type === "output_text" ? value[0].text : value
}

/** Without what differs from one answer to the next. */
const comparable = (body: unknown): unknown => {
  const text = JSON.stringify(body).replaceAll(/"(toolu|tooluse|call|signature|sealed)_\w+"/g, '"id"')
  return JSON.parse(JSON.stringify(JSON.parse(text, plain)))
}

it.for(languages)("$route.id: asks and hears the same as the model SDK", async (language) => {
  await using model = await ScriptedModel.open(answers)
  const { events, text, failure } = await askTwice(language, model.baseURL)
  assert.deepStrictEqual([text, failure, events.at(-1)?.type], ["It is sunny.", undefined, "finish"])
  const asked: ModelMessage = {
    role: "user",
    content: [
      { type: "text", text: question },
      { type: "file", ...picture },
    ],
  }
  const theirs = streamText({
    model: language.sdk(model.baseURL),
    system: "Be brief",
    messages: [asked],
    temperature: 0.5,
    maxOutputTokens: 100,
    stopWhen: stepCountIs(2),
    tools: { weather: { ...tool(theirWeather), ...language.tool } as never },
    ...(language.options && { providerOptions: language.options as never }),
  })
  assert.strictEqual(await theirs.text, text)
  const bodies = model.requests.map(({ body }) => comparable(body))
  assert.deepStrictEqual(bodies.slice(0, 2), bodies.slice(2))
})
