import { assert, layer } from "@effect/vitest"
import { Effect, Exit, Fiber } from "effect"
import * as ModelV2 from "../provider/ModelV2.ts"
import type { Assistant, User } from "../session/record/Message.ts"
import * as Session from "../session/Session.ts"
import { asks, type Script, silence } from "../testing/answers.ts"
import type { PartInput } from "./PromptInput.ts"
import { engineLoop, openAgent, textOf, toolsOf } from "./testing/agentMachine.ts"

const subtask = (more: Partial<Extract<PartInput, { type: "subtask" }>> = {}): PartInput => ({
  type: "subtask",
  prompt: "Look around",
  description: "Look",
  agent: "explore",
  ...more,
})

layer(engineLoop(), { excludeTestServices: true })("a subtask", (it) => {
  const script: Script = [
    [asks("Look"), "There are 3"],
    [() => true, ({ prompt, results }) => `${prompt}: ${results.length}`],
  ]

  it.effect("is done first, and the model answers with its result before it", () =>
    Effect.gen(function* () {
      const { ask, folder, messages, sessionID } = yield* openAgent(script)
      assert.strictEqual(
        textOf(yield* ask("", { parts: [subtask()] })),
        "The following tool was executed by the user: 1",
      )
      const [, done] = yield* messages
      const [child] = yield* folder.inside(Session.use.children(sessionID))
      assert.deepInclude(done?.info, { agent: "explore", mode: "explore", finish: "tool-calls" })
      const [call] = toolsOf(done!)
      assert.deepInclude(call?.state, {
        status: "completed",
        title: "Look",
        input: { prompt: "Look around", description: "Look", subagent_type: "explore" },
        output: `<task id="${child!.id}" state="completed">\n<task_result>\nThere are 3\n</task_result>\n</task>`,
      })
    }),
  )

  it.effect("of a command goes on under the same conditions", () =>
    Effect.gen(function* () {
      const { ask, messages } = yield* openAgent(script)
      const parts = [subtask({ command: "look" })]
      const conditions = { system: "Be brief", tools: { bash: false } }
      const answer = yield* ask("", { parts, ...conditions })
      assert.strictEqual(textOf(answer), "Summarize the task tool output above and continue with your task.: 0")
      const stored = yield* messages
      assert.lengthOf(stored, 4)
      assert.deepInclude(stored[2]?.info as User, { role: "user", agent: "build", ...conditions })
    }),
  )

  it.effect("may be for any agent, and speak of any file", () =>
    Effect.gen(function* () {
      const { ask, folder, heard, model } = yield* openAgent(script)
      folder.write({ ".env": "LEVEL=3" })
      yield* ask("", { parts: [subtask({ agent: "build", prompt: "Look at @.env" })] })
      assert.lengthOf(heard("permission.asked"), 0)
      assert.include(JSON.stringify(model.requests[0]?.body), "LEVEL=3")
    }),
  )

  const impossible: ReadonlyArray<readonly [string, Parameters<typeof subtask>[0], string]> = [
    ["an agent", { agent: "nobody" }, `Agent not found: "nobody".`],
    ["a model", { model: { providerID: ModelV2.parse("acme").providerID, modelID: ModelV2.ID.make("no") } }, "acme/no"],
  ]
  it.effect.each(impossible)("without %s fails once, and later prompts are answered", ([, more, reason]) =>
    Effect.gen(function* () {
      const { ask, messages, heard } = yield* openAgent(script)
      assert.isTrue(Exit.isFailure(yield* Effect.exit(ask("", { parts: [subtask(more)] }))))
      assert.include(heard("session.error")[0]?.data.error.data.message, reason)
      const [, failed] = yield* messages
      assert.isNumber((failed!.info as Assistant).time.completed)
      const [call] = toolsOf(failed!)
      assert.include(call?.state.status === "error" ? call.state.error : "", `Tool execution failed: `)
      assert.strictEqual(textOf(yield* ask("Hello")), "Hello: 0")
    }),
  )

  it.effect("that is cancelled says so, and isn't begun again", () =>
    Effect.gen(function* () {
      const { ask, cancel, messages, model } = yield* openAgent([
        [asks("Look"), ["Well", silence()]],
        [() => true, "Fine"],
      ])
      const running = yield* Effect.forkChild(ask("", { parts: [subtask({ command: "look" })] }))
      yield* Effect.promise(() => model.received())
      yield* cancel
      yield* Fiber.join(running)
      const [, cancelled, ...rest] = yield* messages
      const [call] = toolsOf(cancelled!)
      assert.deepInclude(call?.state, { status: "error", error: "Cancelled" })
      assert.deepStrictEqual(rest, [])
      assert.strictEqual(textOf(yield* ask("Hello")), "Fine")
      assert.lengthOf(model.requests, 2)
    }),
  )

  it.effect("that is cancelled before its turn came isn't begun later", () =>
    Effect.gen(function* () {
      const { ask, cancel, messages, model } = yield* openAgent([
        [asks("Wait"), ["Well", silence()]],
        [() => true, "Fine"],
      ])
      const running = yield* Effect.forkChild(ask("Wait"))
      yield* Effect.promise(() => model.received())
      const later = yield* Effect.forkChild(ask("", { parts: [subtask(), subtask()] }))
      while ((yield* messages).filter(({ info }) => info.role === "user").length < 2) yield* Effect.sleep(5)
      yield* cancel
      yield* Fiber.joinAll([running, later])
      const calls = (yield* messages).flatMap(toolsOf)
      assert.deepStrictEqual(
        calls.map(({ state }) => state.status === "error" && state.error),
        ["Cancelled", "Cancelled"],
      )
      assert.strictEqual(textOf(yield* ask("Hello")), "Fine")
      assert.lengthOf(model.requests, 2)
    }),
  )
})
