import { createAnthropic } from "@ai-sdk/anthropic"
import { createOpenAI } from "@ai-sdk/openai"
import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import { experimental_streamTextLowMemory, InvalidResponseDataError, jsonSchema, type LanguageModel, tool } from "ai"
import { Effect, Stream } from "effect"
import { assert, describe, it } from "vitest"
import { type Answer, call, cut, finish, reasoning, refuse, text, usage } from "../testing/answers.ts"
import * as ScriptedModel from "../testing/ScriptedModel.ts"
import { answerEvents } from "./answerEvents.ts"
import { LLMEvent } from "./LLMEvent.ts"
import { LLMResponse } from "./LLMResponse.ts"
import { adapterState, toLLMEvents } from "./toLLMEvents.ts"

const look = tool({
  inputSchema: jsonSchema<{ at: string }>({ type: "object" }),
  execute: ({ at }) => {
    if (at === "nothing") throw new Error("There is nothing")
    return `a ${at}`
  },
})

type Connect = (baseURL: string) => LanguageModel

const chatCompletions: Connect = (baseURL) =>
  createOpenAICompatible({ name: "tests", baseURL, includeUsage: true })("scripted")

/** The events of a whole model call. */
const eventsOf = async (answer: Answer, connect = chatCompletions) => {
  await using model = await ScriptedModel.open(() => answer)
  const { fullStream } = experimental_streamTextLowMemory({
    model: connect(model.baseURL),
    prompt: "Look!",
    tools: { look },
    maxRetries: 0,
    onError: () => {},
  })
  return await Effect.runPromise(Stream.runCollect(answerEvents(fullStream, (thrown) => thrown as Error)))
}

const convert = (...parts: ReadonlyArray<object>) => {
  const state = adapterState()
  return parts.flatMap((part) => Effect.runSync(toLLMEvents(state, part as Parameters<typeof toLLMEvents>[1])))
}

describe("the model SDK's stream", () => {
  it("becomes steps with reasoning, text, tool calls and their results", async () => {
    const events = await eventsOf([
      reasoning("Hm"),
      text("Let me see."),
      call("look", { at: "bird" }, "call1"),
      call("look", { at: "nothing" }, "call2"),
      usage({ input: 20, cached: 12, output: 9, reasoning: 4 }),
    ])
    const shown = LLMResponse.fromEvents(events)?.message.content.map((part) => {
      if (part.type === "tool-call") return [part.id, part.name, part.input]
      return part.type === "tool-result" ? [part.id, part.name, part.result.value] : "text" in part && part.text
    })
    assert.deepStrictEqual(shown, [
      "Hm",
      "Let me see.",
      ["call1", "look", { at: "bird" }],
      ["call2", "look", { at: "nothing" }],
      ["call1", "look", "a bird"],
    ])
    const failed = events.find((event) => event.type === "tool-error")
    assert.deepStrictEqual([failed?.name, failed?.message], ["look", "There is nothing"])
    const counts = { inputTokens: 20, outputTokens: 9, totalTokens: 29, reasoningTokens: 4, cacheReadInputTokens: 12 }
    const ends = events.filter((event) => LLMEvent.is.stepFinish(event) || LLMEvent.is.finish(event))
    assert.deepStrictEqual(
      ends.map(({ reason, usage }) => [reason, { ...usage }]),
      [
        ["tool-calls", counts],
        ["tool-calls", counts],
      ],
    )
  })

  it("fails with the error that the SDK reports, as it is", async () => {
    const failure = await eventsOf(refuse(429)).catch((error: unknown) => error)
    assert.deepInclude(failure, { statusCode: 429 })
  })

  it.each<[string, Connect]>([
    ["chat completions", chatCompletions],
    ["Anthropic Messages", (baseURL) => createAnthropic({ baseURL, apiKey: "key" })("claude-sonnet-4-5")],
    ["Responses", (baseURL) => createOpenAI({ baseURL, apiKey: "key" })("scripted")],
  ])("never passes half an answer off as a whole one: %s", async (_, connect) => {
    for (const how of ["mid-line", "early"] as const) {
      const failure = await eventsOf(["Once upon a", cut(how)], connect).catch((error: unknown) => error)
      assert.isTrue(InvalidResponseDataError.isInstance(failure), `${how}: ${JSON.stringify(failure)}`)
    }
  })

  it("ends with a reason that everybody knows", async () => {
    const [end] = (await eventsOf(["Once", finish("length")])).slice(-1)
    assert.deepInclude(end, { type: "finish", reason: "length" })
  })

  it("counts its steps until it ends", () => {
    const step = [{ type: "start-step" }, { type: "finish-step", finishReason: "stop" }]
    const events = convert({ type: "start" }, ...step, ...step, { type: "finish", finishReason: "other" }, ...step)
    const indices = events.map((event) => ("index" in event ? event.index : event.type === "finish" && event.reason))
    assert.deepStrictEqual(indices, [0, 0, 1, 1, "unknown", 0, 0])
  })

  it("adds what a step costs at GitHub Copilot to its metadata", () => {
    const raw = (total: unknown) => ({ type: "raw", rawValue: { copilot_usage: { total_nano_aiu: total } } })
    const within = { type: "raw", rawValue: { response: { copilot_usage: { total_nano_aiu: 0 } } } }
    const step = { type: "finish-step", finishReason: "stop", providerMetadata: { copilot: { kept: 1 }, odd: null } }
    const events = convert(raw(1200), raw(-1), raw("7"), { type: "raw", rawValue: null }, step, step, within, step)
    assert.deepStrictEqual(
      events.map((event) => "providerMetadata" in event && event.providerMetadata),
      [
        { copilot: { kept: 1, totalNanoAiu: 1200 } },
        { copilot: { kept: 1 } },
        { copilot: { kept: 1, totalNanoAiu: 0 } },
      ],
    )
  })

  it("names a tool as well as it can", () => {
    const ids = { id: "a", toolCallId: "a" }
    const events = convert(
      { ...ids, type: "tool-input-delta", delta: undefined },
      { ...ids, type: "tool-input-start", toolName: "look" },
      { ...ids, type: "tool-input-end" },
      { ...ids, type: "tool-result", output: { type: "text", value: "seen" } },
      { ...ids, type: "tool-error", toolName: "given", error: "no" },
      { ...ids, type: "tool-result", output: undefined },
    )
    const names = events.map((event) => ("name" in event ? event.name : undefined))
    assert.deepStrictEqual(names, ["unknown", "look", "look", "look", "given", "unknown"])
    assert.deepInclude(events[3], { result: { type: "text", value: "seen" } })
  })

  it("takes older names of its counts, and the newer first", () => {
    const usage = { inputTokens: Number.NaN, reasoningTokens: 3, cachedInputTokens: 7 }
    const newer = { ...usage, inputTokenDetails: { cacheReadTokens: 10 } }
    const events = [usage, newer, {}].flatMap((totalUsage) =>
      convert({ type: "finish", finishReason: "stop", totalUsage }),
    )
    const counts = events.map((event) => "usage" in event && { ...event.usage })
    assert.deepStrictEqual(counts, [
      { reasoningTokens: 3, cacheReadInputTokens: 7 },
      { reasoningTokens: 3, cacheReadInputTokens: 10 },
      false,
    ])
  })
})
