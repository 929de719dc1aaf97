import { assert, it, layer } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { asks, call, contextOverflow, cut, reasoning, returned, type Script, usage } from "../../testing/answers.ts"
import type * as ScriptedModel from "../../testing/ScriptedModel.ts"
import { loopServices, openAgent, saying, type Settings, textOf, toolOf } from "../testing/agentMachine.ts"
import { withFlags } from "../testing/withFlags.ts"

const weather = toolOf("weather", () => Effect.succeed(saying("sunny")))
const broken = toolOf("broken", () => Effect.die(new Error("The disk is full")))
const invalid = toolOf("invalid", (input) => Effect.succeed(saying(JSON.stringify(input))))

const providers = [
  { id: "openai", npm: "@ai-sdk/openai" },
  { id: "anthropic", npm: "@ai-sdk/anthropic" },
  { id: "tessaret-go", npm: "@ai-sdk/openai-compatible" },
] as const

const counted = usage({ input: 120, cached: 100, output: 9 })

const script: Script = [
  [
    asks("weather"),
    [
      reasoning("I should look."),
      "Let me look.",
      ...[call("Weather", { city: "罗马" }), call("weather", '{"city": "Ro\nme"}'), call("broken")],
      ...[call("weather", '{"city": '), call("nothing"), counted],
    ],
  ],
  [returned("invalid"), ["It is sunny.", counted]],
]

const isEmpty = (value: unknown) =>
  typeof value === "object" && value !== null && !Array.isArray(value) && Object.keys(value).length === 0

const changing = /^(?:id|\w+ID|time|itemId|signature|reasoningEncryptedContent|prompt_cache_key)$/

/** Without what differs from one time to the next, and what is left of it. */
const comparable = (value: unknown): unknown => {
  const text = JSON.stringify(value).replaceAll(/\/tmp\/[\w/-]+|(?:call|toolu)_\w+/g, "…")
  return JSON.parse(text, (key, inner) => (changing.test(key) || isEmpty(inner) ? undefined : inner))
}

/** What the model was told, and how it was asked. Only the SDK wraps errors, and says that tools are free to be called. */
const questionOf = ({ system, messages, tools, body }: ScriptedModel.Received) => {
  const { messages: _, input: __, system: ___, tools: ____, tool_choice: _____, ...settings } = body
  const told = JSON.stringify(messages).replaceAll('{\\"error\\":\\"The disk is full\\"}', "The disk is full")
  const thoughts = JSON.stringify(body).match(/"(?:sealed|signature)_|reasoning_content/g)?.length
  return comparable({ system, messages: JSON.parse(told), tools, settings, thoughts })
}

const isFromSdk = ({ headers }: ScriptedModel.Received) => headers["user-agent"]?.includes("ai-sdk")

const converse = (provider: NonNullable<Settings["provider"]>, experimentalNativeLlm: boolean) =>
  Effect.gen(function* () {
    const { ask, messages, model } = yield* openAgent(script, { provider, model: { reasoning: true } })
    yield* ask("What about the weather?")
    const parts = (yield* messages).map((message) => comparable(message.parts))
    assert.deepStrictEqual(model.requests.map(isFromSdk), [!experimentalNativeLlm, !experimentalNativeLlm])
    return { parts, questions: model.requests.map(questionOf) }
  }).pipe(
    Effect.scoped,
    Effect.provide(loopServices([weather, broken, invalid], [withFlags({ experimentalNativeLlm })])),
  )

it.live.each(providers)("$npm: an answer is the same through the engine's own client", (provider) =>
  Effect.gen(function* () {
    const [sdk, native] = yield* Effect.all([converse(provider, false), converse(provider, true)])
    assert.deepStrictEqual(native.parts, sdk.parts)
    assert.deepStrictEqual(native.questions, sdk.questions)
    assert.include(JSON.stringify(native.questions[1]), "thoughts")
  }),
)

const written: Array<unknown> = []
const note = toolOf("note", (input) =>
  Effect.sync(() => {
    written.push(input)
    return saying("written")
  }),
)

const own = loopServices([note], [withFlags({ experimentalNativeLlm: true })])

layer(own, { excludeTestServices: true })("the engine's own client", (it) => {
  const cuts = new Map([
    [6, cut("reset")],
    [24, cut("early")],
    [45, cut("hang-up")],
  ])

  it.effect("finishes a long task, with each of its tools run once though answers break off", () =>
    Effect.gen(function* () {
      const { ask } = yield* openAgent(
        ({ results, attempt }) => {
          const { length } = results
          if (length === 60) return "All is written."
          const calls = [0, 1, 2].map((more) => call("note", { line: length + more }))
          const broken = attempt === 1 ? cuts.get(length) : undefined
          return broken ? [...calls, broken] : calls
        },
        { provider: providers[1] },
      )
      assert.strictEqual(textOf(yield* ask("Write sixty lines")), "All is written.")
      const lines = written.map((input) => (input as { readonly line: number }).line)
      assert.deepStrictEqual(lines, [...Array(60).keys()])
    }),
  )

  it.effect("runs the tools of some calls while the user is asked about another", () =>
    Effect.gen(function* () {
      const same = call("note", { line: "again" })
      const { ask, cancel, heard } = yield* openAgent(() => [same, same, same], { provider: providers[2] })
      const before = written.length
      const running = yield* Effect.forkChild(ask("Hello"))
      while (heard("permission.asked").length === 0 || written.length < before + 2) yield* Effect.sleep(5)
      yield* cancel
      yield* Fiber.join(running)
      assert.lengthOf(written, before + 2)
    }),
  )

  it.effect("has a conversation summed up that its provider refuses as too long", () =>
    Effect.gen(function* () {
      const { ask, heard } = yield* openAgent(
        ({ messages }) => {
          if (messages.some(({ text }) => text === "What did we do so far?")) return "Fine"
          return messages.length > 2 ? contextOverflow() : "Yes"
        },
        { provider: providers[0] },
      )
      yield* ask("Wish 1")
      assert.strictEqual(textOf(yield* ask("Wish 2")), "Fine")
      assert.lengthOf(heard("session.compacted"), 1)
      assert.lengthOf(heard("session.error"), 0)
    }),
  )

  it.effect("leaves to the model SDK what it can't send", () =>
    Effect.gen(function* () {
      const { ask, model } = yield* openAgent(() => "A fine paper", {
        provider: providers[1],
        model: { attachment: true, modalities: { input: ["text", "image", "pdf"], output: ["text"] } },
      })
      const file = { type: "file", mime: "application/pdf", url: "data:application/pdf;base64,JVBERg==" } as const
      yield* ask("", { parts: [{ type: "text", text: "Read this" }, file] })
      assert.isTrue(isFromSdk(model.requests[0]!))
    }),
  )
})
