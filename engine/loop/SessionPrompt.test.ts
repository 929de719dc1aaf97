import { assert, it, layer } from "@effect/vitest"
import { Deferred, Effect, Exit, Fiber, Layer } from "effect"
import { spawn } from "node:child_process"
import { once } from "node:events"
import { dirname, join } from "node:path"
import { fileURLToPath } from "node:url"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import { temporaryFolder } from "../git/testing/TestRepository.ts"
import * as Permission from "../permission/Permission.ts"
import * as Plugin from "../plugin/Plugin.ts"
import * as ModelV2 from "../provider/ModelV2.ts"
import type { Assistant } from "../session/record/Message.ts"
import * as Session from "../session/Session.ts"
import { answer, question } from "../session/testing/sessionStore.ts"
import {
  asks,
  call,
  cut,
  fail,
  finish,
  reasoning,
  refuse,
  returned,
  type Script,
  silence,
  type Step,
} from "../testing/answers.ts"
import { kindsOf, loopServices, openAgent, saying, storedIn, textOf, toolOf, toolsOf } from "./testing/agentMachine.ts"

const weather = toolOf("weather", () => Effect.succeed(saying("sunny")))

const careful = toolOf("careful", (_, { ask }) =>
  Effect.as(ask({ permission: "careful", patterns: ["it"], always: ["*"], metadata: {} }), saying("done")),
)

/** Ends some time after it was told to. */
const slow = toolOf("slow", (_, { abort }) =>
  Effect.promise(async () => {
    await new Promise((resolve) => abort.addEventListener("abort", () => setTimeout(resolve, 20)))
    return saying("stopped halfway")
  }),
)

let counted = 0
const count = toolOf("count", () => Effect.sync(() => saying(`${++counted}`)))

/** What a turn changed is noted in the background, and can be heard of later. */
const endIn = (events: ReadonlyArray<{ readonly type: string }>) =>
  events.map(({ type }) => type).filter((type) => ["session.error", "session.status", "session.idle"].includes(type))

const errorOf = ({ info }: { readonly info: object }) => (info as Assistant).error

layer(loopServices([weather, careful, slow, count]), { excludeTestServices: true })("a prompt", (it) => {
  it.effect("is answered, with tools on the way", () =>
    Effect.gen(function* () {
      const { ask, messages, model, heard } = yield* openAgent([
        [asks("weather"), ["Let me look.", call("weather", { city: "Rome" })]],
        [returned("weather"), ({ results }) => `It is ${results[0]?.output}.`],
      ])
      const answer = yield* ask("What about the weather?")
      assert.strictEqual(textOf(answer), "It is sunny.")
      const stored = yield* messages
      assert.deepStrictEqual(stored.map(kindsOf), [
        ["text"],
        ["step-start", "text", "tool", "step-finish"],
        ["step-start", "text", "step-finish"],
      ])
      assert.deepInclude(toolsOf(stored[1]!)[0]?.state, { status: "completed", input: { city: "Rome" } })
      assert.deepStrictEqual(model.requests[0]?.tools, ["careful", "count", "slow", "weather"])
      assert.deepStrictEqual(endIn(heard()).slice(-2), ["session.status", "session.idle"])
    }),
  )

  const broken: Readonly<Record<string, ReadonlyArray<Step | string>>> = {
    "a connection that breaks": ["Half an ans", cut("reset")],
    "a failure within the answer": ["Half an ans", fail(refuse(503))],
    "a call that breaks off": ["Half an ans", call("weather", '{"city": '), cut("reset")],
  }
  it.effect("gets one whole answer, whatever happened to the first", () =>
    Effect.forEach(
      Object.entries({ ...broken, "a limit": refuse(429, { headers: { "retry-after-ms": "20" } }) }),
      ([name, first]) =>
        Effect.gen(function* () {
          const { ask, messages, heard } = yield* openAgent(({ attempt }) => (attempt === 1 ? first : "A whole answer"))
          assert.strictEqual(textOf(yield* ask("Hello")), "A whole answer", name)
          assert.deepStrictEqual((yield* messages).map(kindsOf).at(-1), ["step-start", "text", "step-finish"])
          const statuses = heard("session.status").map(({ data }) => data.status.type)
          assert.deepStrictEqual(statuses, ["busy", "busy", "retry", "busy", "busy", "idle"])
          assert.lengthOf(heard("session.error"), 0)
        }),
      { concurrency: "unbounded" },
    ),
  )

  it.effect("has its tools run once, though the answer broke off after the first call", () =>
    Effect.gen(function* () {
      const { ask } = yield* openAgent(({ results, attempt }) => {
        if (results.length > 0) return "Fine"
        return attempt === 1 ? [call("count"), "And so", cut("reset")] : call("count")
      })
      const before = counted
      assert.strictEqual(textOf(yield* ask("Hello")), "Fine")
      assert.strictEqual(counted - before, 1)
    }),
  )

  it.effect("goes on after a call whose input nobody could store", () =>
    Effect.gen(function* () {
      const deep = `${'{"inner":'.repeat(2000)}1${"}".repeat(2000)}`
      const { ask, messages } = yield* openAgent(({ results }) => (results.length > 0 ? "Fine" : call("count", deep)))
      assert.strictEqual(textOf(yield* ask("Hello")), "Fine")
      const [tool] = (yield* messages).flatMap(toolsOf)
      assert.deepStrictEqual(tool?.state.input, { value: "(nested too deeply)" })
    }),
  )

  it.effect("that is cancelled hangs up on the model, and nothing more is asked", () =>
    Effect.gen(function* () {
      const { ask, cancel, model, heard } = yield* openAgent(() => ["Half an ans", silence()])
      const running = yield* Effect.forkChild(ask("Hello"))
      const request = yield* Effect.promise(() => model.received())
      while (heard("message.part.delta").length === 0) yield* Effect.sleep(5)
      yield* cancel
      const answer = yield* Fiber.join(running)
      assert.strictEqual(textOf(answer), "Half an ans")
      assert.strictEqual(errorOf(answer)?.name, "MessageAbortedError")
      assert.strictEqual(yield* Effect.promise(() => request.outcome), "abandoned")
      assert.lengthOf(model.requests, 1)
    }),
  )

  it.effect("that is cancelled while listeners still hear its first words keeps them", () =>
    Effect.gen(function* () {
      const { ask, cancel, sessionID } = yield* openAgent(() => [reasoning("Well"), "Half an ans", silence()])
      for (const words of ["Well", "Half an ans"]) {
        const said = yield* Deferred.make<void>()
        const stop = yield* EventV2Bridge.use.listen(({ type, data }) =>
          type === "message.part.delta" && data.sessionID === sessionID && data.delta === words
            ? Effect.andThen(Deferred.succeed(said, undefined), Effect.sleep(100))
            : Effect.void,
        )
        const running = yield* Effect.forkChild(ask("Hello"))
        yield* Deferred.await(said)
        yield* cancel
        const { parts } = yield* Fiber.join(running)
        assert.include(
          parts.map((part) => ("text" in part ? part.text : "")),
          words,
        )
        yield* stop
      }
    }),
  )

  it.effect("that is cancelled during a tool keeps what the tool still has to say", () =>
    Effect.gen(function* () {
      const { ask, cancel, heard, model } = yield* openAgent(() => call("slow"))
      const running = yield* Effect.forkChild(ask("Hello"))
      const isRunning = () => heard("message.part.updated").some(({ data }) => data.part.state?.status === "running")
      while (!isRunning()) yield* Effect.sleep(5)
      yield* Effect.sleep(50)
      yield* cancel
      const [tool] = toolsOf(yield* Fiber.join(running))
      assert.deepInclude(tool?.state, { status: "completed", output: "stopped halfway" })
      assert.lengthOf(model.requests, 1)
    }),
  )

  it.effect("that is cancelled while the user is asked for permission takes the question back", () =>
    Effect.gen(function* () {
      const { ask, cancel, folder, heard } = yield* openAgent(() => call("careful"), {
        config: { permission: { careful: "ask" } },
      })
      const running = yield* Effect.forkChild(ask("Hello"))
      while (heard("permission.asked").length === 0) yield* Effect.sleep(5)
      yield* cancel
      const [tool] = toolsOf(yield* Fiber.join(running))
      assert.deepInclude(tool?.state, { status: "error", error: "Tool execution aborted" })
      assert.lengthOf(yield* folder.inside(Permission.use.list()), 0)
    }),
  )

  it.effect("ends with its session, and asks the user nothing any more", () =>
    Effect.gen(function* () {
      const { ask, folder, heard, sessionID } = yield* openAgent(() => call("careful"), {
        config: { permission: { careful: "ask" } },
      })
      const running = yield* Effect.forkChild(ask("Hello"))
      while (heard("permission.asked").length === 0) yield* Effect.sleep(5)
      yield* folder.inside(Session.use.remove(sessionID))
      assert.isTrue(Exit.isFailure(yield* Fiber.await(running)))
      assert.lengthOf(yield* folder.inside(Permission.use.list()), 0)
      assert.lengthOf(heard("session.idle"), 1)
    }),
  )

  it.effect("is answered with its text, whenever it comes", () =>
    Effect.gen(function* () {
      const { ask, messages } = yield* openAgent(({ prompt }) => `You said ${prompt}`)
      const wishes = Array.from({ length: 15 }, (_, index) => `wish ${index}`)
      yield* Effect.forEach(wishes, (wish, index) => Effect.delay(ask(wish), index * 15), {
        concurrency: "unbounded",
      })
      const stored = yield* messages
      const last = stored.findLast(({ info }) => info.role === "user")!
      assert.strictEqual(textOf(stored.at(-1)!), `You said ${textOf(last)}`)
      assert.sameMembers(stored.filter(({ info }) => info.role === "user").map(textOf), wishes)
    }),
  )

  it.effect("is answered although the clock has been set back since the last one", () =>
    Effect.gen(function* () {
      const config = { agent: { build: { model: "acme/small" } } }
      const { ask, folder, sessionID } = yield* openAgent(({ prompt }) => `You said ${prompt}`, { config })
      const former = question(sessionID, { time: { created: Date.now() + 3_600_000 } })
      for (const message of [former, answer(former, { finish: "stop" })])
        yield* folder.inside(Session.use.updateMessage(message))
      assert.strictEqual(textOf(yield* ask("Hello")), "You said Hello")
    }),
  )

  it.effect("stops when the user rejects a tool, unless the configuration says otherwise", () =>
    Effect.forEach([false, true], (continue_loop_on_deny) =>
      Effect.gen(function* () {
        const config = { permission: { careful: "ask" }, experimental: { continue_loop_on_deny } }
        const script = [
          [returned("careful"), "Then not."],
          [() => true, call("careful")],
        ] as const
        const { ask, folder, heard } = yield* openAgent(script, { config })
        const running = yield* Effect.forkChild(ask("Hello"))
        while (heard("permission.asked").length === 0) yield* Effect.sleep(5)
        yield* folder.inside(
          Permission.use.reply({ requestID: heard("permission.asked")[0]!.data.id, reply: "reject" }),
        )
        const answer = yield* Fiber.join(running)
        assert.strictEqual(textOf(answer), continue_loop_on_deny ? "Then not." : "")
        assert.isUndefined(errorOf(answer))
      }),
    ),
  )

  it.effect("that the model answers with the same call again and again asks the user before the third", () =>
    Effect.gen(function* () {
      const same = call("weather", { city: "Rome" })
      const { ask, folder, heard } = yield* openAgent(() => [same, same, same])
      const running = yield* Effect.forkChild(ask("Hello"))
      while (heard("permission.asked").length === 0) yield* Effect.sleep(5)
      const { id: requestID, permission } = heard("permission.asked")[0]!.data
      assert.strictEqual(permission, "doom_loop")
      yield* folder.inside(Permission.use.reply({ requestID, reply: "reject" }))
      const answer = yield* Fiber.join(running)
      assert.deepStrictEqual(
        toolsOf(answer).map(({ state }) => state.status),
        ["completed", "completed", "error"],
      )
      assert.strictEqual(errorOf(answer)?.name, "UnknownError")
    }),
  )

  it.effect("can forbid tools for its own turn, and the session's rules stay", () =>
    Effect.gen(function* () {
      const { ask, folder, sessionID, model } = yield* openAgent(() => "Fine")
      const permission = [{ permission: "careful", pattern: "*", action: "deny" }] as const
      yield* folder.inside(Session.use.setPermission({ sessionID, permission }))
      yield* ask("First", { tools: { weather: false, careful: true } })
      yield* ask("Second")
      assert.deepStrictEqual(
        model.requests.map(({ tools }) => tools),
        [
          ["count", "slow"],
          ["count", "slow", "weather"],
        ],
      )
      assert.deepStrictEqual((yield* Session.use.get(sessionID)).permission, permission)
    }),
  )

  it.effect("can want its answer in a form of its own", () =>
    Effect.gen(function* () {
      const answer = { city: "Rome" }
      const { ask, model } = yield* openAgent([
        [asks("please"), call("StructuredOutput", answer)],
        [() => true, "Rome"],
      ])
      const format = { type: "json_schema", schema: { type: "object" }, retryCount: 2 } as const
      const given = yield* ask("Which city, please?", { format })
      assert.deepStrictEqual((given.info as Assistant).structured, answer)
      assert.strictEqual(errorOf(yield* ask("Which city?", { format }))?.name, "StructuredOutputError")
      assert.deepStrictEqual(
        model.requests.map(({ body }) => body.tool_choice),
        ["required", "required"],
      )
    }),
  )

  it.effect("hears what is wrong with an answer in another form, as often as it wants to", () =>
    Effect.gen(function* () {
      const schema = { type: "object", properties: { city: { type: "string" } }, required: ["city"] }
      const format = { type: "json_schema", schema, retryCount: 1 } as const
      const { ask, model } = yield* openAgent([
        [asks("Never"), call("StructuredOutput", { town: "Rome" })],
        [asks("Nothing"), ["Rome", finish("tool-calls")]],
        [({ results }) => results.length === 0, call("StructuredOutput", { city: 5 })],
        [({ prompt }) => prompt === "Which city?", call("StructuredOutput", { city: "Rome" })],
        [() => true, call("StructuredOutput", {})],
      ])
      const given = yield* ask("Which city?", { format })
      assert.deepStrictEqual((given.info as Assistant).structured, { city: "Rome" })
      assert.include(model.requests[1]?.results[0]?.output, `at ["city"]`)
      const failed = errorOf(yield* ask("Never", { format }))
      assert.deepInclude(failed, { name: "StructuredOutputError" })
      assert.lengthOf(model.requests, 4)
      assert.strictEqual(errorOf(yield* ask("Nothing", { format }))?.name, "StructuredOutputError")
    }),
  )

  it.effect("is answered after a document that the provider refuses, which is only named from then on", () =>
    Effect.gen(function* () {
      const { ask, model } = yield* openAgent(
        ({ body }) => (JSON.stringify(body).includes("JVBERi0x") ? refuse(400) : "Fine"),
        { model: { attachment: true, modalities: { input: ["text", "pdf"], output: ["text"] } } },
      )
      const url = "data:application/pdf;base64,JVBERi0x"
      const parts = [
        { type: "text", text: "Read this" },
        { type: "file", mime: "application/pdf", filename: "a.pdf", url },
      ] as const
      assert.strictEqual(errorOf(yield* ask("", { parts }))?.name, "APIError")
      assert.strictEqual(textOf(yield* ask("And now?")), "Fine")
      assert.strictEqual(textOf(yield* ask("And then?")), "Fine")
      assert.include(JSON.stringify(model.requests.at(-1)?.body), "[Attached application/pdf: a.pdf]")
    }),
  )

  it.effect("that fails for good says so once, before the session is idle", () =>
    Effect.gen(function* () {
      const { ask, heard } = yield* openAgent([
        [asks("filtered"), ["Oh", finish("content-filter")]],
        [() => true, refuse(401)],
      ])
      assert.strictEqual(errorOf(yield* ask("Hello"))?.name, "APIError")
      assert.strictEqual(errorOf(yield* ask("Be filtered"))?.name, "ContentFilterError")
      const model = { providerID: ModelV2.parse("acme").providerID, modelID: ModelV2.ID.make("smal") }
      assert.isTrue(Exit.isFailure(yield* Effect.exit(ask("Hello", { model }))))
      assert.isTrue(Exit.isFailure(yield* Effect.exit(ask("Hello", { agent: "nobody" }))))
      const told = heard().filter(({ type }) => type === "session.error" || type === "session.idle")
      assert.deepStrictEqual(
        told.map(({ data }) => data.error?.data.message ?? "idle"),
        [
          "Incorrect API key provided.",
          "idle",
          "The response was blocked by the provider's content filter",
          "idle",
          "Model not found: acme/smal. Did you mean: small?",
          "idle",
          'Agent not found: "nobody". Available agents: build, explore, general, plan',
        ],
      )
    }),
  )

  it.effect("is complete without a call, whatever the model says of calls", () =>
    Effect.gen(function* () {
      const { ask, model } = yield* openAgent(() => ["Fine", finish("tool-calls")])
      assert.strictEqual(textOf(yield* ask("Hello")), "Fine")
      assert.lengthOf(model.requests, 1)
    }),
  )

  it.effect("ends in words when the agent's steps are used up", () =>
    Effect.gen(function* () {
      const config = { agent: { build: { steps: 2 } } }
      const script: Script = ({ messages }) =>
        messages.some(({ text }) => text.includes("maximum number of steps")) ? "That's all" : call("weather")
      const { ask, model } = yield* openAgent(script, { config })
      assert.strictEqual(textOf(yield* ask("Hello")), "That's all")
      assert.strictEqual(model.requests[1]?.messages.at(-1)?.role, "user")
    }),
  )

  it.effect("can be stored without an answer", () =>
    Effect.gen(function* () {
      const { ask, heard, model } = yield* openAgent(() => "Fine")
      assert.strictEqual(textOf(yield* ask("Note this", { noReply: true })), "Note this")
      assert.lengthOf(heard("session.status"), 0)
      yield* ask("Hello")
      assert.deepStrictEqual(
        model.requests[0]?.messages.map(({ text }) => text),
        ["Note this", "Hello"],
      )
    }),
  )

  it.effect("that nobody could read again isn't stored", () =>
    Effect.gen(function* () {
      const { ask, messages } = yield* openAgent(() => "Fine")
      const parts = [
        { type: "text", text: "Fine" },
        { type: "text", text: 5 as unknown as string },
      ] as const
      assert.isTrue(Exit.isFailure(yield* Effect.exit(ask("", { parts }))))
      assert.deepStrictEqual(yield* messages, [])
    }),
  )
})

const killedEngine = fileURLToPath(new URL("testing/promptUntilKilled.ts", import.meta.url))

it.live(
  "a session that another engine works on goes on when that is killed, and nothing stays open",
  () =>
    Effect.gen(function* () {
      const file = join(yield* temporaryFolder, "engine.db")
      yield* Effect.gen(function* () {
        const { ask, folder, sessionID, messages, model } = yield* openAgent([
          [asks("Begin"), call("endless")],
          [() => true, "Fine"],
        ])
        // It can't clean up after itself.
        const env = { ...process.env, TMPDIR: dirname(file), TEMP: dirname(file) }
        const engine = spawn(process.execPath, [killedEngine, file, folder.root, sessionID], { env })
        yield* Effect.promise(() => once(engine.stdout, "data"))
        const next = yield* Effect.forkChild(ask("Go on"))
        yield* Effect.sleep(1000)
        assert.lengthOf(model.requests, 1)
        engine.kill("SIGKILL")
        assert.strictEqual(textOf(yield* Fiber.join(next)), "Fine")
        const [, answer] = yield* messages
        const { time, error } = answer!.info as Assistant
        assert.isNumber(time.completed)
        assert.strictEqual(error?.name, "MessageAbortedError")
        assert.deepInclude(toolsOf(answer!)[0]?.state, { status: "error", error: "Tool execution aborted" })
        assert.lengthOf(model.requests, 2)
      }).pipe(Effect.provide(loopServices(undefined, [storedIn(file)])))
    }),
  120_000,
)

const broken = Layer.succeed(Plugin.Service, {
  list: () => Effect.succeed([]),
  init: () => Effect.void,
  trigger: (name, _, output) =>
    name === "experimental.chat.messages.transform" ? Effect.die(new Error("A broken plugin")) : Effect.succeed(output),
})

layer(loopServices(undefined, [[Plugin.node, broken]]), { excludeTestServices: true })("a broken plugin", (it) => {
  it.effect("ends the turn, and everybody sees why", () =>
    Effect.gen(function* () {
      const { ask, heard, messages } = yield* openAgent(() => "Fine")
      assert.isTrue(Exit.isFailure(yield* Effect.exit(ask("Hello"))))
      const [, answer] = yield* messages
      assert.deepInclude(errorOf(answer!), { name: "UnknownError", data: { message: "A broken plugin" } })
      assert.deepStrictEqual(endIn(heard()).slice(-3), ["session.error", "session.status", "session.idle"])
    }),
  )
})
