import { Effect, Logger } from "effect"
import { assert, describe, it } from "vitest"
import { call, fail, reasoning, refuse } from "../../testing/answers.ts"
import { eventStreamFrame } from "../../testing/protocols/eventStreamFrame.ts"
import * as ScriptedModel from "../../testing/ScriptedModel.ts"
import { CacheHint } from "../CachePolicy.ts"
import type { ContentPart } from "../Content.ts"
import type { LLMError } from "../LLMError.ts"
import { LLMResponse } from "../LLMResponse.ts"
import { Message } from "../Message.ts"
import { GenerationOptions } from "../Options.ts"
import * as AmazonBedrock from "../providers/AmazonBedrock.ts"
import { answering } from "../testing/answering.ts"
import { listen } from "../testing/listen.ts"
import { requestOf } from "../testing/plainRoute.ts"
import { ToolChoice, ToolDefinition } from "../Tool.ts"
import * as BedrockConverse from "./BedrockConverse.ts"

const route = BedrockConverse.route.with({ endpoint: { baseURL: "http://127.0.0.1" } })
type Fields = Parameters<typeof requestOf>[1]

const asked = (fields: Fields) => BedrockConverse.fromRequest(requestOf(route, fields))
const bodyOf = (fields: Fields) => Effect.runSync(asked(fields))
const refusalOf = (fields: Fields) => (Effect.runSync(Effect.flip(asked(fields))) as LLMError).message

const credentials = { accessKeyId: "id", secretAccessKey: ScriptedModel.AWS_SECRET, sessionToken: "token" }

const ask = (baseURL: string, secretAccessKey = credentials.secretAccessKey) => {
  const facade = AmazonBedrock.configure({
    baseURL,
    credentials: { ...credentials, secretAccessKey },
    region: "eu-west-1",
  })
  return listen(requestOf(route, { model: facade.model("eu.maker.model-v2:0") }))
}

describe("a request to Bedrock", () => {
  it("is signed with the user's secret, its address and its body", async () => {
    await using model = await ScriptedModel.open(() => "Hello")
    assert.strictEqual((await ask(model.baseURL)).text, "Hello")
    assert.strictEqual(model.requests[0]?.model, "eu.maker.model-v2:0")
    assert.deepInclude((await ask(model.baseURL, "guessed")).failure?.reason, { _tag: "Authentication" })
  })

  it("has no more marks than the provider takes, each behind what it marks", () => {
    const cache = new CacheHint({ type: "ephemeral" })
    const texts = ["1", "2", "3", "4"].map((text) => ({ type: "text", text, cache }) as const)
    const tools = [new ToolDefinition({ name: "look", description: "", inputSchema: {}, cache })]
    const told: Array<unknown> = []
    const logger = Logger.layer([Logger.make(({ message }) => void told.push(message))])
    const request = asked({ tools, messages: [Message.user(texts)] })
    const { toolConfig, messages } = Effect.runSync(Effect.provide(request, logger))
    const mark = { cachePoint: { type: "default" } }
    assert.deepStrictEqual<unknown>(toolConfig?.tools[1], mark)
    assert.deepStrictEqual<unknown>(
      messages[0]?.content,
      ["1", "2", "3"].flatMap((text) => [{ text }, mark]).concat({ text: "4" } as never),
    )
    assert.match(String(told), /dropped 1 cache breakpoint/)
  })

  it("names a tool only if it may be called, or if the conversation has calls: without one that is refused", () => {
    const tools = [new ToolDefinition({ name: "look", description: "", inputSchema: {} })]
    const called = Message.assistant([{ type: "tool-call", id: "1", name: "look", input: {} }])
    const namesIn = (messages: ReadonlyArray<Message>) =>
      bodyOf({ tools, toolChoice: ToolChoice.make("none"), messages }).toolConfig?.tools.map(
        (tool) => "toolSpec" in tool && tool.toolSpec.name,
      )
    assert.isUndefined(namesIn([Message.user("Look")]))
    assert.deepStrictEqual(namesIn([called]), ["_noop"])
  })

  const file = (mediaType: string, filename?: string): ContentPart => ({
    type: "media",
    mediaType,
    data: "AAEC",
    ...(filename && { filename }),
  })

  it.for([
    [file("image/JPG"), { image: { format: "jpeg", source: { bytes: "AAEC" } } }],
    [file("text/markdown"), { document: { format: "md", name: "document", source: { bytes: "AAEC" } } }],
    [
      file("application/pdf", "Plan_2 (new).v1.pdf"),
      { document: { format: "pdf", name: "Plan 2 (new) v1", source: { bytes: "AAEC" } } },
    ],
    [file("image/svg+xml"), /does not support image media type image\/svg\+xml$/],
    [file("audio/wav"), /does not support media type audio\/wav$/],
  ] as const)("takes or refuses files: %o", ([part, expected]) => {
    const fields = { messages: [Message.user([part])] }
    if (expected instanceof RegExp) assert.match(refusalOf(fields), expected)
    else assert.deepStrictEqual<unknown>(bodyOf(fields).messages[0]?.content, [expected])
  })

  it("keeps what only some models know apart, and holds nothing that says nothing", () => {
    const thought = { type: "reasoning", text: "Nobody signed it" } as const
    const generation = new GenerationOptions({ topK: 40, stop: [] })
    assert.deepStrictEqual<unknown>(
      bodyOf({ generation, messages: [Message.assistant([thought, Message.text(" ")])] }),
      {
        modelId: "m",
        messages: [],
        additionalModelRequestFields: { top_k: 40 },
      },
    )
  })
})

const hear = async (...frames: ReadonlyArray<Uint8Array>) => {
  await using server = await answering((response) => response.end(Buffer.concat(frames)))
  return await ask(server.url)
}

const event = (type: string, payload: object) =>
  eventStreamFrame({ ":message-type": "event", ":event-type": type }, JSON.stringify(payload))

describe("an answer of Bedrock", () => {
  it("has its thoughts signed and its counts summed up", async () => {
    await using model = await ScriptedModel.open(() => [reasoning("Hm"), call("look", { a: 1 })])
    const { message, finishReason } = LLMResponse.fromEvents((await ask(model.baseURL)).events)!
    const [thought, made] = message.content
    assert.match(
      String(thought?.type === "reasoning" && thought.providerMetadata?.["bedrock"]?.["signature"]),
      /^signature/,
    )
    assert.deepInclude(made, { type: "tool-call", input: { a: 1 } } as never)
    assert.strictEqual(finishReason, "tool-calls")
    const counts = { inputTokens: 10, cacheReadInputTokens: 90, outputTokens: 5 }
    const { events } = await hear(
      event("messageStop", { stopReason: "max_tokens" }),
      event("metadata", { usage: counts }),
    )
    const answer = LLMResponse.fromEvents(events)!
    assert.strictEqual(answer.finishReason, "length")
    assert.deepInclude({ ...answer.usage }, { inputTokens: 100, nonCachedInputTokens: 10, totalTokens: 105 })
  })

  it.for([
    [refuse(429), { message: "Rate limit reached.", retryable: true }],
    [refuse(400, { message: "Input is too long for requested model." }), { classification: "context-overflow" }],
    [refuse(503), { message: "The model is overloaded.", retryable: true }],
  ] as const)("tells what goes wrong in its middle: %o", async ([refusal, expected]) => {
    await using model = await ScriptedModel.open(() => ["Let me", fail(refusal)])
    const { text, events } = await ask(model.baseURL)
    assert.strictEqual(text, "Let me")
    assert.deepInclude(events.at(-1), { type: "provider-error", ...expected })
  })

  it("isn't whole because its words were counted", async () => {
    assert.match(String((await hear(event("metadata", { usage: {} }))).failure), /without a terminal finish event/)
  })

  it("fails with what can't be read", async () => {
    const damaged = event("messageStop", { stopReason: "end_turn" })
    damaged[damaged.length - 1]! ^= 1
    assert.match(String((await hear(damaged)).failure), /Failed to decode Bedrock Converse event-stream frame: /)
    const broken = eventStreamFrame({ ":message-type": "event", ":event-type": "messageStop" }, "{")
    assert.match(String((await hear(broken)).failure), /Failed to parse Bedrock Converse event-stream payload/)
  })
})
