import { assert, layer } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import type { User } from "../session/record/Message.ts"
import * as Session from "../session/Session.ts"
import { asks, call, returned, type Script, silence } from "../testing/answers.ts"
import * as SessionSummary from "./SessionSummary.ts"
import { loopServices, openAgent, saying, type Settings, toolOf } from "./testing/agentMachine.ts"

/** Snapshots ask git many times, which takes long on a busy machine. */
const timeout = 120_000

/** The name needs quotes where git prints it, and has some itself. */
const name = '"é\t"'

const draw = toolOf("draw", () =>
  Effect.map(InstanceState.directory, (directory) => {
    writeFileSync(join(directory, name), "one\ntwo\n")
    return saying("drawn")
  }),
)

const paint = toolOf("paint", () =>
  Effect.map(InstanceState.directory, (directory) => {
    writeFileSync(join(directory, "page"), "a line\n".repeat(20_000))
    return saying("painted")
  }),
)

const openTurn = Effect.fnUntraced(function* (settings: Settings) {
  const agent = yield* openAgent(
    [
      [asks("Draw"), call("draw")],
      [returned("draw"), "Here it is."],
    ],
    settings,
  )
  const { ask, folder, messages, sessionID } = agent
  const answer = yield* ask("Draw")
  const [question] = yield* messages
  const place = { sessionID, messageID: question!.info.id }
  return { ...agent, answer, place, summarize: folder.inside(SessionSummary.use.summarize(place)) }
})

layer(loopServices([draw, paint]), { excludeTestServices: true })("what a turn changed", (it) => {
  it.effect(
    "stands on the message that opened it",
    () =>
      Effect.gen(function* () {
        const { folder, place, summarize, answer, messages } = yield* openTurn({ isRepository: true })
        const { diff } = SessionSummary.use
        yield* summarize
        const [found, ...others] = yield* folder.inside(diff(place))
        assert.deepInclude(found, { file: name, status: "added", additions: 2, deletions: 0 })
        assert.deepStrictEqual(others, [])
        assert.deepStrictEqual(((yield* messages)[0]!.info as User).summary?.diffs, [found!])
        assert.deepStrictEqual(yield* folder.inside(diff({ ...place, messageID: answer.info.id })), [])
        assert.deepStrictEqual(yield* folder.inside(diff({ sessionID: place.sessionID })), [])
      }),
    timeout,
  )

  it.effect(
    "is noted once, also of a turn that was stopped, and without the text of large files",
    () =>
      Effect.gen(function* () {
        const script: Script = ({ results }) =>
          results.length < 3 ? call("paint", { page: results.length }) : silence()
        const { ask, cancel, heard, model } = yield* openAgent(script, { isRepository: true })
        const turn = yield* Effect.forkChild(ask("Paint"))
        yield* Effect.promise(() => model.received(({ results }) => results.length === 3))
        yield* cancel
        yield* Fiber.join(turn)
        const noted = () =>
          heard("message.updated").flatMap(({ data }) =>
            data["info"].summary?.diffs ? [data["info"].summary.diffs] : [],
          )
        while (noted().length === 0) yield* Effect.sleep(20)
        assert.deepStrictEqual(noted(), [
          [{ file: "page", patch: "", additions: 20_000, deletions: 0, status: "added" }],
        ])
      }),
    timeout,
  )

  it.effect(
    "doesn't bring back a message that goes meanwhile",
    () =>
      Effect.gen(function* () {
        const { folder, place, summarize, messages } = yield* openTurn({ isRepository: true })
        yield* Effect.all([summarize, folder.inside(Session.use.removeMessage(place))], { concurrency: "unbounded" })
        assert.notInclude(
          (yield* messages).map(({ info }) => info.id),
          place.messageID,
        )
      }),
    timeout,
  )

  it.effect(
    "isn't noted if the user wants no snapshots",
    () =>
      Effect.gen(function* () {
        const { summarize, messages, heard } = yield* openTurn({ isRepository: true, config: { snapshot: false } })
        yield* summarize
        assert.notProperty((yield* messages)[0]!.info, "summary")
        assert.deepStrictEqual(heard("session.diff").at(-1)?.data["diff"], [])
      }),
    timeout,
  )
})
