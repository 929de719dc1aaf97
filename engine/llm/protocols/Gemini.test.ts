import { Effect } from "effect"
import { assert, describe, it } from "vitest"
import { LLMResponse } from "../LLMResponse.ts"
import { Message } from "../Message.ts"
import { hearEvents } from "../testing/hearEvents.ts"
import { requestOf } from "../testing/plainRoute.ts"
import { ToolChoice, ToolDefinition } from "../Tool.ts"
import * as Gemini from "./Gemini.ts"

const bodyOf = (fields: Parameters<typeof requestOf>[1]) =>
  Effect.runSync(Gemini.fromRequest(requestOf(Gemini.route, fields)))

const tools = [
  new ToolDefinition({ name: "look", description: "", inputSchema: { type: "object", properties: {} } }),
  new ToolDefinition({
    name: "go",
    description: "",
    inputSchema: { type: "object", properties: { to: { const: 1 } } },
  }),
]

describe("a question to Gemini", () => {
  it.for([
    [{ tools, toolChoice: ToolChoice.make("none") }, {}],
    [
      { tools, toolChoice: ToolChoice.make("look") },
      {
        tools: [
          {
            functionDeclarations: [
              { name: "look", description: "" },
              { name: "go", description: "", parameters: { type: "object", properties: { to: { enum: [1] } } } },
            ],
          },
        ],
        toolConfig: { functionCallingConfig: { mode: "ANY", allowedFunctionNames: ["look"] } },
      },
    ],
    [
      { providerOptions: { gemini: { thinkingConfig: { thinkingBudget: 0, includeThoughts: "yes" } } } },
      { generationConfig: { thinkingConfig: { thinkingBudget: 0 } } },
    ],
    [
      { providerOptions: { google: { thinkingConfig: { thinkingLevel: "high" } } } },
      { generationConfig: { thinkingConfig: { thinkingLevel: "high" } } },
    ],
  ] as const)("with %o says %o", ([fields, expected]) => {
    assert.deepStrictEqual<unknown>(bodyOf({ messages: [], ...fields }), { contents: [], ...expected })
  })

  it("holds what tools gave, with their files behind it, and news beside what came last", () => {
    const file = { type: "file", uri: "data:image/png;base64,AAEC", mime: "image/png" } as const
    const texts = ["one", "two"].map((text) => ({ type: "text", text }) as const)
    const result = Message.tool({ id: "c", name: "look", result: { type: "content", value: [...texts, file] } })
    assert.deepStrictEqual<unknown>(bodyOf({ messages: [result, Message.system("It is late")] }).contents, [
      {
        role: "user",
        parts: [
          { functionResponse: { name: "look", response: { name: "look", content: "one\ntwo" } } },
          { inlineData: { mimeType: "image/png", data: "AAEC" } },
          { text: "<system-update>\nIt is late\n</system-update>" },
        ],
      },
    ])
  })
})

const hear = (...events: ReadonlyArray<object>) => hearEvents(Gemini.route, events)

const saying = (parts: ReadonlyArray<object>, finishReason?: string) => ({
  candidates: [{ content: { role: "model", parts }, finishReason }],
  usageMetadata: { promptTokenCount: 9, candidatesTokenCount: 10, thoughtsTokenCount: 5 },
})
const stopped = { candidates: [{ content: { role: "model" }, finishReason: "STOP" }] }

describe("an answer of Gemini", () => {
  it("keeps the seals of its thoughts, calls and words", async () => {
    const call = (thoughtSignature: string) => ({ functionCall: { name: "look", args: {} }, thoughtSignature })
    const { events } = await hear(
      saying([{ text: "Hm", thought: true, thoughtSignature: "a" }]),
      saying([{ text: "Well" }, { text: "", thoughtSignature: "b" }]),
      saying([call("c"), call("d")]),
      stopped,
    )
    const { message, usage, finishReason } = LLMResponse.fromEvents(events)!
    const seals = message.content.map((part) => "providerMetadata" in part && part.providerMetadata?.["google"])
    assert.deepStrictEqual(
      seals,
      ["a", "b", "c", "d"].map((thoughtSignature) => ({ thoughtSignature })),
    )
    assert.strictEqual(finishReason, "tool-calls")
    assert.deepInclude({ ...usage }, { outputTokens: 15, reasoningTokens: 5, totalTokens: 24 })
    const { contents } = bodyOf({ messages: [message] })
    assert.deepStrictEqual(
      contents[0]?.parts.map((part) => "thoughtSignature" in part && part.thoughtSignature),
      ["a", "b", "c", "d"],
    )
  })

  it("has calls unlike those of all other answers", async () => {
    const call = saying([{ functionCall: { name: "look" } }, { functionCall: { name: "look" } }])
    const answers = await Promise.all([hear(call, stopped), hear(call, stopped)])
    const ids = answers.flatMap(({ events }) => LLMResponse.fromEvents(events)!.toolCalls.map(({ id }) => id))
    assert.strictEqual(new Set(ids).size, 4)
  })

  it.for([
    [{ candidates: [{ finishReason: "SAFETY" }] }, { type: "finish", reason: "content-filter" }],
    [{ promptFeedback: { blockReason: "SAFETY" } }, { type: "finish", reason: "content-filter" }],
    [
      { error: { code: 503, message: "Overloaded" } },
      { type: "provider-error", message: "Overloaded", retryable: true },
    ],
  ] as const)("that isn't one tells why: %o", async ([event, expected]) => {
    assert.deepInclude((await hear(event)).events.at(-1), expected)
  })

  it("is none without a reason to end, though its words were counted", async () => {
    assert.match(String((await hear(saying([{ text: "Once" }]))).failure), /without a terminal finish event/)
  })
})
