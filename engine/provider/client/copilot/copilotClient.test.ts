import type { LanguageModelV4Prompt, LanguageModelV4StreamPart } from "@ai-sdk/provider"
import { describe, expect, it } from "vitest"
import { convertToOpenAICompatibleChatMessages } from "./chatMessages.ts"
import { createOpenaiCompatible } from "./createOpenaiCompatible.ts"

const user = (...content: ReadonlyArray<object>) => [{ role: "user", content }] as unknown as LanguageModelV4Prompt
const question = user({ type: "text", text: "Why?" })

/** A provider that answers with these events, and keeps what it was asked. */
const answering = (...events: ReadonlyArray<object>) => {
  const asked: Array<{ readonly url: string; readonly body: any; readonly headers: Headers }> = []
  const client = createOpenaiCompatible({
    baseURL: "https://copilot.example/",
    apiKey: "key",
    name: "github-copilot",
    fetch: async (input, init) => {
      asked.push({ url: String(input), body: JSON.parse(String(init?.body)), headers: new Headers(init?.headers) })
      const stream = [...events.map((event) => JSON.stringify(event)), "[DONE]"].map((text) => `data: ${text}\n\n`)
      return new Response(stream.join(""), { headers: { "content-type": "text/event-stream" } })
    },
  })
  return { asked, client }
}

const delta = (delta: object, finish_reason: string | null = null) => ({
  id: "1",
  model: "claude",
  choices: [{ index: 0, delta, finish_reason }],
})

describe("the reasoning of a model at Copilot", () => {
  it.each([
    ["at its end", [{ reasoning_text: "Because" }, { reasoning_opaque: "sealed" }, { content: "So." }]],
    ["after the answer", [{ reasoning_text: "Because" }, { content: "So." }, { reasoning_opaque: "sealed" }]],
  ])("comes sealed %s, and goes back as it came", async (_, deltas) => {
    const { asked, client } = answering(...deltas.map((one) => delta(one)), delta({}, "stop"))
    const { stream } = await client.chat("claude").doStream({ prompt: question })
    const parts: Array<LanguageModelV4StreamPart> = []
    for await (const part of stream) parts.push(part)
    const textOf = (type: string) =>
      parts.flatMap((part) => (part.type === type && "delta" in part ? [part.delta] : []))
    expect([textOf("reasoning-delta"), textOf("text-delta")]).toEqual([["Because"], ["So."]])
    expect(asked[0]).toMatchObject({
      url: "https://copilot.example/chat/completions",
      body: { messages: [{ role: "user", content: "Why?" }] },
    })
    expect(asked[0]?.headers.get("authorization")).toBe("Bearer key")

    const ended = parts.filter(({ type }) => type === "reasoning-end" || type === "text-end")
    const content = ended.map((part) => ({
      ...(part.type === "text-end" ? { type: "text", text: "So." } : { type: "reasoning", text: "Because" }),
      ...("providerMetadata" in part && { providerOptions: part.providerMetadata }),
    }))
    const [message] = convertToOpenAICompatibleChatMessages([
      { role: "assistant", content },
    ] as unknown as LanguageModelV4Prompt)
    expect(message).toEqual({
      role: "assistant",
      content: "So.",
      reasoning_text: "Because",
      reasoning_opaque: "sealed",
    })
  })
})

describe("a conversation for Copilot", () => {
  const assistant = (...content: ReadonlyArray<object>) =>
    [{ role: "assistant", content }] as unknown as LanguageModelV4Prompt
  const sealed = { providerOptions: { copilot: { reasoningOpaque: "sealed" } } }
  const picture = (data: object, mediaType: string) => user({ type: "file", data, mediaType })

  it.each<[string, LanguageModelV4Prompt, object]>([
    [
      "two texts",
      user({ type: "text", text: "a" }, { type: "text", text: "b" }),
      {
        content: [
          { type: "text", text: "a" },
          { type: "text", text: "b" },
        ],
      },
    ],
    [
      "a picture of any kind",
      picture({ type: "data", data: Uint8Array.of(1) }, "image/*"),
      { content: [{ type: "image_url", image_url: { url: "data:image/jpeg;base64,AQ==" } }] },
    ],
    [
      "a picture elsewhere",
      picture({ type: "url", url: new URL("https://a.example/b.png") }, "image/png"),
      { content: [{ type: "image_url", image_url: { url: "https://a.example/b.png" } }] },
    ],
    [
      "thoughts without their seal, and a call",
      assistant({ type: "reasoning", text: "Hm" }, { type: "tool-call", toolCallId: "1", toolName: "look", input: {} }),
      {
        role: "assistant",
        content: null,
        tool_calls: [{ id: "1", type: "function", function: { name: "look", arguments: "{}" } }],
      },
    ],
    [
      "several thoughts",
      assistant({ type: "reasoning", text: "First", ...sealed }, { type: "reasoning", text: "Second" }),
      { role: "assistant", content: null, reasoning_text: "Second", reasoning_opaque: "sealed" },
    ],
    [
      "a tool that wasn't allowed",
      [
        {
          role: "tool",
          content: [{ type: "tool-result", toolCallId: "1", toolName: "look", output: { type: "execution-denied" } }],
        },
      ],
      { role: "tool", tool_call_id: "1", content: "Tool execution denied." },
    ],
  ])("has %s", (_, prompt, expected) => {
    const [message] = convertToOpenAICompatibleChatMessages(prompt)
    expect(message).toEqual({ role: "user", ...expected })
  })

  it("refuses what Copilot can't read", () => {
    const document = picture({ type: "data", data: Uint8Array.of(1) }, "application/pdf")
    expect(() => convertToOpenAICompatibleChatMessages(document)).toThrow("file part media type application/pdf")
  })
})

it.each([
  ["codex-mini", "developer", "high"],
  ["gpt-5.1-codex", "developer", "high"],
  ["o1-mini", undefined, "high"],
  ["gpt-5-chat-latest", "system", undefined],
])("%s hears the system's words as it wants to, and thinks if it can", async (id, role, effort) => {
  const { asked, client } = answering({ type: "response.completed", response: { usage: {} } })
  const prompt: LanguageModelV4Prompt = [{ role: "system", content: "Be brief." }, ...question]
  await client.responses(id).doStream({ prompt, providerOptions: { copilot: { reasoningEffort: "high" } } })
  const [{ url, body } = { url: "", body: {} }] = asked
  expect(url).toBe("https://copilot.example/responses")
  expect(body.input.find((item: { role: string }) => item.role !== "user")?.role).toBe(role)
  expect(body.reasoning?.effort).toBe(effort)
})
