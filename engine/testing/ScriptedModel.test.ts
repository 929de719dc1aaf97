/*
 * Asks a scripted model server through the AI SDK's own providers and checks what a client makes
 * of the answers. `ask` builds the options of a call, and `stream` drains it into text, tool calls
 * and failure, to be compared with the script. Some tests also look at the server's side, at
 * `requests`, `received` and `outcome`. `await using` closes a server when its test ends, which
 * also drops connections that are still open; the last test talks to a forked process instead.
 */
import { fork } from "node:child_process"
import { once } from "node:events"
import { join } from "node:path"
import { createAnthropic } from "@ai-sdk/anthropic"
import { createOpenAI } from "@ai-sdk/openai"
import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import {
  APICallError,
  generateText,
  jsonSchema,
  type ModelMessage,
  streamText,
  type TextStreamPart,
  tool,
  type ToolSet,
} from "ai"
import { assert, describe, it } from "vitest"
import {
  asks,
  call,
  contextOverflow,
  cut,
  fail,
  finish,
  reasoning,
  refuse,
  returned,
  type Script,
  silence,
  text,
  usage,
  waitFor,
} from "./answers.ts"
import * as ScriptedModel from "./ScriptedModel.ts"

const weather = tool({
  inputSchema: jsonSchema<{ city: string }>({ type: "object", properties: { city: { type: "string" } } }),
  // The SDK runs this itself, and its output comes back to the script as `results[0].output`, so
  // the city from the call reappears in the second answer.
  execute: ({ city }) => `sunny in ${city}`,
})

interface Question {
  readonly protocol?: keyof typeof providers
  readonly system?: string
  readonly messages?: Array<ModelMessage>
  readonly signal?: AbortSignal
}

/** Providers whose protocols differ, by the path that tells them apart. */
const providers = {
  chat: (baseURL: string) => createOpenAICompatible({ name: "tests", baseURL, includeUsage: true })("scripted"),
  messages: (baseURL: string) => createAnthropic({ baseURL, apiKey: "key" })("claude-sonnet-4-5"),
  responses: (baseURL: string) => createOpenAI({ baseURL, apiKey: "key" }).responses("gpt-5.2"),
}

/**
 * Offers the tool only when no system text is given, because a request with tools is never taken
 * for a summary. An empty system text counts as given, so `system: ""` asks without tools. Retries
 * are off, so that a refusal reaches the test at once and attempts are counted by the test alone.
 */
const ask = ({ baseURL }: { readonly baseURL: string }, question: Question = {}) => {
  const {
    protocol = "chat",
    system,
    messages = [{ role: "user", content: "How is the weather in Rome?" }],
    signal,
  } = question
  return {
    model: providers[protocol](baseURL),
    messages,
    maxRetries: 0,
    ...(system === undefined ? { tools: { weather } } : { system }),
    ...(signal && { abortSignal: signal }),
  }
}

/** Every part of the stream, and the error that ended it. The SDK throws that of a lost connection. */
const stream = async (server: { readonly baseURL: string }, question?: Question) => {
  const parts: Array<TextStreamPart<ToolSet>> = []
  let failure: unknown
  try {
    for await (const part of streamText({ ...ask(server, question), onError: () => {} }).fullStream) parts.push(part)
    failure = parts.find((part) => part.type === "error")?.error
  } catch (error) {
    failure = error
  }
  const said = parts.flatMap((part) => (part.type === "text-delta" ? [part.text] : [])).join("")
  return { parts, failure, said, calls: parts.filter((part) => part.type === "tool-call") }
}

/**
 * The rows can't both fit: `asks` needs a conversation without results since the prompt,
 * `returned` needs one that ends in them. So the first request gets the call, and the one that
 * brings the tool's output gets the text.
 */
const script: Script = [
  [asks("Rome"), [reasoning("I should look."), "Let me look.", call("weather", { city: "Rome ☀️, the one in Italy" })]],
  [returned("weather"), ({ results }) => [text(`It is ${results[0]?.output}.`), usage({ input: 120, cached: 100 })]],
]

describe("scripted model", () => {
  it.for(["chat", "messages", "responses"] as const)("plays a turn with a tool over %s", async (protocol) => {
    await using model = await ScriptedModel.open(script)
    for (const generate of [generateText, streamText]) {
      const turn = generate({ ...ask(model, { protocol }), stopWhen: ({ steps }) => steps.length === 2 })
      // `generateText` gives a promise of its result, `streamText` a result whose `steps` is a
      // promise; awaiting twice suits both.
      const [first, second] = await (await turn).steps
      assert.strictEqual(first?.reasoningText, "I should look.")
      assert.strictEqual(first?.text, "Let me look.")
      assert.strictEqual(second?.text, "It is sunny in Rome ☀️, the one in Italy.")
      assert.deepInclude(second?.usage, { inputTokens: 120 })
      assert.strictEqual(second?.usage.inputTokenDetails.cacheReadTokens, 100)
    }
    // Two generations of two requests each. Only the second request of a pair carries a tool
    // result, hence 0, 1, 0, 1.
    assert.deepStrictEqual(
      model.requests.map(({ prompt, tools, results }) => [prompt, ...tools, results.length]),
      [0, 1, 0, 1].map((results) => ["How is the weather in Rome?", "weather", results]),
    )
  })

  it.for(["chat", "messages", "responses"] as const)("fails within a stream of %s", async (protocol) => {
    // The text comes first, so the response is under way with a success status when the refusal
    // arrives; 503 never reaches the client as a status.
    await using model = await ScriptedModel.open(() => ["Let me", fail(refuse(503))])
    const { said, failure } = await stream(model, { protocol })
    assert.strictEqual(said, "Let me")
    assert.include(String(failure), "The model is overloaded.")
  })

  it("calls several tools at once, the same one three times, or with broken arguments", async () => {
    const again = call("weather", { city: "Rome" })
    // The calls bring no id, so four different ids show that one is made up for each call, even
    // for the one object used three times.
    await using model = await ScriptedModel.open(() => [again, again, again, call("weather", '{"city": "Ro')])
    const { calls } = await stream(model)
    assert.strictEqual(new Set(calls.map(({ toolCallId }) => toolCallId)).size, 4)
    assert.deepStrictEqual(
      calls.map((made) => "invalid" in made && made.invalid === true),
      [false, false, false, true],
    )
  })

  it("ends early when the script says so", async () => {
    await using model = await ScriptedModel.open(() => ["Once upon a", finish("length")])
    assert.strictEqual((await generateText(ask(model))).finishReason, "length")
  })

  it.for([
    [refuse(401), 401, false],
    [refuse(413), 413, false],
    [refuse(429, { headers: { "retry-after": "2" } }), 429, true],
    [refuse(503, { body: "<html>Busy</html>" }), 503, true],
    [contextOverflow(), 400, false],
  ] as const)("refuses as providers do: %o", async ([refusal, statusCode, isRetryable]) => {
    await using model = await ScriptedModel.open(() => refusal)
    const { failure } = await stream(model)
    assert.instanceOf(failure, APICallError)
    assert.include(failure, { statusCode, isRetryable })
    assert.strictEqual(failure.responseHeaders?.["retry-after"], refusal.headers["retry-after"])
  })

  it("gives a client that tries again another answer", async () => {
    // Attempts are counted by equal questions, so the same question gets 503 as attempts 1 and 2
    // and the text as attempt 3.
    await using model = await ScriptedModel.open(({ attempt }) => (attempt < 3 ? refuse(503) : "Here I am."))
    for (const said of ["", "", "Here I am."]) assert.strictEqual((await stream(model)).said, said)
  })

  it.for(["reset", "hang-up", "mid-line", "early"] as const)("breaks off: %s", async (how) => {
    await using model = await ScriptedModel.open(() => ["Let me", cut(how), "look."])
    const { said, parts, failure } = await stream(model)
    // A reset can swallow what was not read yet.
    assert.strictEqual(how === "reset" ? said || "Let me" : said, "Let me")
    const ended = parts.find((part) => part.type === "finish")
    // A response that ends properly need not raise an error, but then the missing last event must
    // keep the finish reason from being "stop".
    assert.isTrue(failure !== undefined || ended?.finishReason !== "stop")
    // The server broke off by itself, which counts as answered; only a client that leaves makes an
    // answer abandoned.
    assert.strictEqual(await model.requests[0]?.outcome, "answered")
  })

  it("holds an answer open until the test lets go, or the client leaves", async () => {
    const gate = Promise.withResolvers<void>()
    await using model = await ScriptedModel.open([
      [asks("Rome"), ["Wait", waitFor(gate.promise), "ed."]],
      [asks("Oslo"), ["Wait", silence()]],
    ])
    const held = stream(model)
    const leaving = new AbortController()
    const left = stream(model, { messages: [{ role: "user", content: "Oslo?" }], signal: leaving.signal })
    // Waits until the server has the request. An abort before that could keep it from ever
    // arriving, and there would be no outcome to check.
    const request = await model.received(({ prompt }) => prompt === "Oslo?")
    leaving.abort()
    await left
    assert.strictEqual(await request.outcome, "abandoned")
    gate.resolve()
    assert.strictEqual((await held).said, "Waited.")
  })

  it("answers requests for titles and summaries beside the script", async () => {
    // The script refuses everything, so a text in reply can only come from the title or summary
    // scripts.
    await using model = await ScriptedModel.open(() => refuse(400), { title: () => "Roman weather" })
    const history = [{ role: "user", content: "Build a bridge" } as const]
    const title = { role: "user", content: "Generate a title for this conversation:\n" } as const
    const wish = { role: "user", content: "Update the anchored summary." } as const
    assert.strictEqual((await stream(model, { system: "", messages: [title, ...history] })).said, "Roman weather")
    const system = "You write an anchored summary."
    // The default summary lists the user's texts except the last, so the bridge is in it and the
    // wish is not.
    assert.include((await stream(model, { system, messages: [...history, wish] })).said, "a bridge")
    assert.deepStrictEqual(
      model.requests.map(({ purpose }) => purpose),
      ["title", "compaction"],
    )
  })

  it("refuses what is longer than its context, and answers once it is shorter", async () => {
    await using model = await ScriptedModel.open(() => "Short enough.", { context: 200 })
    const say = (content: string) => stream(model, { messages: [{ role: "user", content }] })
    // The text alone has 1000 characters, or 250 tokens at four each, which is over the limit of
    // 200. The short request fits, tool definition included.
    assert.deepInclude((await say("word ".repeat(200))).failure, { statusCode: 400 })
    assert.strictEqual((await say("word")).said, "Short enough.")
  })

  it("lists its models for its key only", async () => {
    await using model = await ScriptedModel.open(script, { key: "secret", models: ["one", "two"] })
    const list = (key: string) => fetch(`${model.baseURL}/models`, { headers: { authorization: `Bearer ${key}` } })
    assert.strictEqual((await list("other")).status, 401)
    const { data } = (await (await list("secret")).json()) as { data: ReadonlyArray<{ id: string }> }
    assert.deepStrictEqual(
      data.map(({ id }) => id),
      ["one", "two"],
    )
  })

  it("runs as a process of its own, and ends with its parent's interest", async () => {
    // `fork` opens a message channel even with `stdio` ignored. The address comes over it, and
    // closing it below is the child's signal to end.
    const child = fork(join(import.meta.dirname, "serveScriptedModel.ts"), { stdio: "ignore" })
    const [server] = (await once(child, "message")) as [{ baseURL: string }]
    assert.strictEqual((await stream(server)).said, "You said: How is the weather in Rome?")
    child.disconnect()
    assert.strictEqual((await once(child, "exit"))[0], 0)
  })
})
