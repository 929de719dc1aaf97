import { assert, layer } from "@effect/vitest"
import { Effect } from "effect"
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import type { User } from "../session/record/Message.ts"
import * as Session from "../session/Session.ts"
import { asks, call, returned } from "../testing/answers.ts"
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

layer(loopServices([draw]), { excludeTestServices: true })("what a turn changed", (it) => {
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
