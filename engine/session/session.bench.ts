import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { Effect, Layer, Logger, ManagedRuntime } from "effect"
import { type Benchmark, medianTime } from "../../bench/Benchmark.ts"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import * as Session from "./Session.ts"
import { answer, inInstance, question, storeIn, text } from "./testing/sessionStore.ts"

const { use } = Session
type Run = <A>(effect: Effect.Effect<A, unknown, Session.Service>) => Promise<A>

/** Copies the only message of a session, with its part. */
const multiply = (file: string, sessionID: SessionID, count: number) => {
  using db = new DatabaseSync(file)
  const numbers = "WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)"
  const time = "time_created + i, time_updated + i"
  db.exec("BEGIN")
  db.prepare(
    `${numbers} INSERT INTO message (id, session_id, time_created, time_updated, data)
      SELECT id || i, session_id, ${time}, data FROM message, n WHERE session_id = ?`,
  ).run(count - 1, sessionID)
  db.prepare(
    `${numbers} INSERT INTO part (id, message_id, session_id, time_created, time_updated, data)
      SELECT id || i, message_id || i, session_id, ${time}, data FROM part, n WHERE session_id = ?`,
  ).run(count - 1, sessionID)
  db.exec("COMMIT")
}

/** A database with a session for each of these numbers of messages. */
const withSessions = async <A>(
  counts: ReadonlyArray<number>,
  measure: (run: Run, sessions: ReadonlyArray<SessionID>, file: string) => Promise<A>,
): Promise<A> => {
  const folder = mkdtempSync(join(tmpdir(), "session-bench-"))
  const file = join(folder, "engine.db")
  const runtime = ManagedRuntime.make(Layer.merge(storeIn(file), Logger.layer([])))
  const sessions: Array<SessionID> = []
  try {
    for (const count of counts) {
      const { id } = await runtime.runPromise(inInstance(use.create()))
      await runtime.runPromise(add(id))
      multiply(file, id, count)
      sessions.push(id)
    }
    return await measure((effect) => runtime.runPromise(effect), sessions, file)
  } finally {
    await runtime.dispose()
    rmSync(folder, { recursive: true })
  }
}

/** Stores a message of some length. */
const add = (sessionID: SessionID) => {
  const message = answer(question(sessionID))
  return Effect.andThen(use.updateMessage(message), use.updatePart(text(message, "Some words. ".repeat(100))))
}

/** What the work costs in a session of 10,000 messages, and in one of 50. */
const inLongAndShort = (work: (sessionID: SessionID) => Effect.Effect<unknown, unknown, Session.Service>) =>
  withSessions([10_000, 50], async (run, [long, short]) => {
    const cost = (sessionID: SessionID) =>
      medianTime(15, () =>
        run(
          Effect.replicateEffect(
            Effect.suspend(() => work(sessionID)),
            50,
            { discard: true },
          ),
        ),
      )
    await cost(short!)
    return { cost: await cost(long!), yardstick: await cost(short!) }
  })

/** Reads what a session holds, and nothing around it. */
const readAll = (file: string, sessionID: SessionID) => {
  using db = new DatabaseSync(file)
  for (const table of ["message", "part"])
    for (const { data } of db.prepare(`SELECT id, data FROM ${table} WHERE session_id = ? ORDER BY id`).all(sessionID))
      JSON.parse(data as string)
}

export const benchmarks: ReadonlyArray<Benchmark> = [
  {
    name: "opening a session of 10,000 messages",
    yardstick: "opening one of 50",
    limit: 2,
    measure: () => inLongAndShort((sessionID) => use.messages({ sessionID, limit: 50 })),
  },
  {
    name: "adding to a session of 10,000 messages",
    yardstick: "adding to one of 50",
    limit: 2,
    measure: () => inLongAndShort(add),
  },
  {
    name: "reading 10,000 messages",
    yardstick: "bare queries of the same rows",
    limit: 3,
    measure: () =>
      withSessions([10_000], async (run, [sessionID], file) => ({
        cost: await medianTime(9, () => run(use.messages({ sessionID: sessionID! }))),
        yardstick: await medianTime(9, () => readAll(file, sessionID!)),
      })),
  },
]
