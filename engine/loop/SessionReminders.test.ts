import { assert, layer } from "@effect/vitest"
import { Effect } from "effect"
import { existsSync } from "node:fs"
import { dirname } from "node:path"
import * as Prompt from "../prompt/prompts.ts"
import * as Session from "../session/Session.ts"
import { asks, call } from "../testing/answers.ts"
import { loopServices, openAgent, textOf } from "./testing/agentMachine.ts"
import { withFlags } from "./testing/withFlags.ts"

const lines = (text: string) => text.replaceAll("\r\n", "\n")

/** Each turn takes two steps. */
const opened = Effect.fnUntraced(function* (isRepository = false) {
  const agent = yield* openAgent(
    [
      [asks("Hello"), call("weather")],
      [() => true, "Fine"],
    ],
    { isRepository },
  )
  const { model, messages, folder, sessionID } = agent
  return {
    ...agent,
    /** What was added to the user's newest message in each step so far. */
    told: () =>
      model.requests.map(({ messages: all }) => all.findLast(({ role, text }) => role === "user" && text)!.text),
    stored: Effect.map(messages, (all) => all.filter(({ info }) => info.role === "user").map(textOf)),
    plan: folder.inside(
      Effect.map(Effect.orDie(Session.use.get(sessionID)), (session) => Session.plan(session, folder.instance)),
    ),
  }
})

layer(loopServices(), { excludeTestServices: true })("an agent", (it) => {
  it.effect("that plans hears at every step that it may only plan, and the next one that it may act", () =>
    Effect.gen(function* () {
      const { ask, told, stored } = yield* opened()
      yield* ask("Hello", { agent: "plan" })
      yield* ask("Hello", { agent: "general" })
      yield* ask("Hello", { agent: "build" })
      const [plan, build] = [Prompt.plan_default, Prompt.build_switch_default].map(lines)
      const ends = told().map((text) => lines(text).replace(/^Hello\n?/, ""))
      assert.deepStrictEqual(ends, [plan, plan, "", "", build, build])
      assert.deepStrictEqual(yield* stored, ["Hello", "Hello", "Hello"])
    }),
  )
})

layer(loopServices(undefined, [withFlags({ experimentalPlanMode: true })]), { excludeTestServices: true })(
  "an agent in plan mode",
  (it) => {
    it.effect(
      "is told once where the plan is, and so is the one that carries it out",
      () =>
        Effect.gen(function* () {
          const { ask, told, stored, plan, folder } = yield* opened(true)
          const path = yield* plan
          yield* ask("Hello", { agent: "plan" })
          const [first = "", second] = told()
          assert.strictEqual(first, second)
          assert.include(first, `No plan file exists yet. You should create your plan at ${path} using the write tool.`)
          assert.notInclude(first, "${planInfo}")
          assert.isTrue(existsSync(dirname(path)))
          folder.write({ [path.slice(folder.root.length + 1)]: "Do it" })
          yield* ask("Hello", { agent: "build" })
          yield* ask("Hello", { agent: "plan" })
          const [, build, again] = yield* stored
          const advice = `\n\nA plan file exists at ${path}. You should execute on the plan defined within it`
          assert.strictEqual(build, `Hello${Prompt.build_switch_default}${advice}`)
          assert.include(again, `A plan file already exists at ${path}. You can read it`)
        }),
      120_000,
    )
  },
)
