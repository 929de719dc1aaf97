/*
 * Kills engine processes that write to one database file and then checks that the reopened session
 * holds each answer they reported, and that its totals match its steps. A second test publishes a
 * creation event for an existing session and expects neither the row nor the event log to change.
 */
import { spawn } from "node:child_process"
import { once } from "node:events"
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { createInterface } from "node:readline"
import { assert, it } from "@effect/vitest"
import { Cause, Effect, Exit, Schema } from "effect"
import * as Database from "../foundation/database/Database.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import { WithParts } from "./record/Message.ts"
import * as SessionEvent from "./record/sessionEvents.ts"
import * as Session from "./Session.ts"
import { SessionAlreadyProjected } from "./SessionProjector.ts"
import { inInstance, storeIn } from "./testing/sessionStore.ts"

const program = join(import.meta.dirname, "testing", "answerForever.ts")

/** Gives the answers that the engine had reported as complete when it was killed. */
const killAfter = async (reports: number, file: string, sessionID: SessionID) => {
  const engine = spawn(process.execPath, [program, file, sessionID], { stdio: ["ignore", "pipe", "inherit"] })
  // Listens before the output is read, since an exit that came earlier would be missed and the
  // wait below would never end.
  const ended = once(engine, "exit")
  const reported: Array<string> = []
  // `push` returns the new length, so with `reports` at 5 the fifth line kills the engine. Reading
  // goes on until the output closes, so lines that were already under way count as reported, too.
  for await (const line of createInterface(engine.stdout)) if (reported.push(line) === reports) engine.kill("SIGKILL")
  // No exit code and the signal's name prove that the engine was killed and didn't end by itself.
  assert.deepStrictEqual(await ended, [null, "SIGKILL"])
  return reported
}

/** Engines take long to start on a busy machine. */
const patience = 120_000

it.effect(
  "a session opens again after engines were killed that wrote to it at once, and lacks nothing",
  () =>
    Effect.acquireUseRelease(
      Effect.sync(() => mkdtempSync(join(tmpdir(), "session-"))),
      (folder) =>
        Effect.gen(function* () {
          const file = join(folder, "engine.db")
          const { id: sessionID } = yield* inInstance(Session.use.create()).pipe(Effect.provide(storeIn(file)))
          const reported = yield* Effect.promise(() =>
            Promise.all([5, 12].map((reports) => killAfter(reports, file, sessionID))),
          )
          const [session, messages] = yield* Effect.all([
            Session.use.get(sessionID),
            Session.use.messages({ sessionID }),
          ]).pipe(Effect.provide(storeIn(file)))

          yield* Schema.decodeUnknownEffect(Schema.Array(WithParts))(messages)
          const complete = messages.filter(({ info }) => info.role === "assistant" && info.finish === "stop")
          // There may be more complete answers than reported ones: an engine can die between
          // storing an answer and reporting it.
          assert.includeMembers(
            complete.map(({ info }): string => info.id),
            reported.flat(),
          )
          const steps = messages.flatMap(({ parts }) => parts.filter(({ type }) => type === "step-finish"))
          // The test expects a cost of 1 and 10 input tokens for each step, so three steps give 3
          // and 30. A part stored without its usage, or counted twice, would break this.
          assert.deepStrictEqual([session.cost, session.tokens?.input], [steps.length, 10 * steps.length])
        }),
      (folder) => Effect.sync(() => rmSync(folder, { recursive: true })),
    ),
  patience,
)

it.effect("a session is created once, whoever tries again", () =>
  Effect.gen(function* () {
    const { db } = yield* Database.Service
    const info = yield* inInstance(Session.use.create())
    const again = { sessionID: info.id, info: { ...info, title: "Another" } }
    const exit = yield* Effect.exit(EventV2Bridge.use.publish(SessionEvent.Created, again))
    // The projector dies with the error, so it is taken out of the cause. If publishing succeeds,
    // the value is `false` and the assertion fails.
    assert.instanceOf(Exit.isFailure(exit) && Cause.squash(exit.cause), SessionAlreadyProjected)
    assert.deepStrictEqual(yield* Session.use.get(info.id), info)
    assert.deepStrictEqual(yield* db.values("SELECT count(*) FROM event"), [[1]])
  }).pipe(Effect.provide(storeIn())),
)
