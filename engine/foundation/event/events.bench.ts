import { mkdtempSync, rmSync } from "node:fs"
import { DatabaseSync } from "node:sqlite"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Effect, Fiber, Layer, ManagedRuntime, Schema, Stream } from "effect"
import { type Benchmark, medianTime } from "../../../bench/Benchmark.ts"
import * as Database from "../database/Database.ts"
import * as DurableEvents from "./DurableEvents.ts"
import * as Event from "./Event.ts"
import * as EventV2 from "./EventV2.ts"
import { addSession, projectTodos, TodoAdded } from "./testing/todoList.ts"

const Ticked = Event.define({ type: "bench.ticked", schema: { tick: Schema.Int } })

const sessionID = "ses_bench"
const count = 1000
const rounds = 7

type Run = <A>(use: (events: EventV2.Interface) => Effect.Effect<A>) => Promise<A>

/** The engine's events over a database of their own. */
const withEvents = async <A>(measure: (run: Run, file: string) => Promise<A>): Promise<A> => {
  const folder = mkdtempSync(join(tmpdir(), "events-bench-"))
  const file = join(folder, "engine.db")
  const runtime = ManagedRuntime.make(
    EventV2.layer.pipe(
      Layer.provide(DurableEvents.layerOf([TodoAdded])),
      Layer.provideMerge(Database.layerFromPath(file)),
    ),
  )
  try {
    await runtime.runPromise(Effect.andThen(addSession(sessionID), projectTodos))
    return await measure((use) => runtime.runPromise(EventV2.Service.use(use)), file)
  } finally {
    await runtime.dispose()
    rmSync(folder, { recursive: true })
  }
}

/** Publishes events of one session. */
const publishing = (run: Run) => {
  const publish = (events: EventV2.Interface) => events.publish(TodoAdded, { sessionID, content: "Write a test" })
  return () => run((events) => Effect.repeat(publish(events), { times: count - 1 }))
}

/** Every event is one entry of the list, so a row of this query is all that was written for it. */
const latestRows = `SELECT event.*, todo.* FROM event JOIN todo ON todo.session_id = aggregate_id AND position = seq
  ORDER BY seq DESC LIMIT ${count}`

const inserts = [
  `INSERT INTO event_sequence (aggregate_id, seq) VALUES (:aggregate_id, :seq)
    ON CONFLICT DO UPDATE SET seq = excluded.seq`,
  "INSERT INTO event (id, aggregate_id, seq, type, data) VALUES (:id, :aggregate_id, :seq, :type, :data)",
  `INSERT INTO todo (session_id, content, status, priority, position, time_created, time_updated)
    VALUES (:session_id, :content, :status, :priority, :position, :time_created, :time_updated)`,
]

/** Takes the rows of the latest events over into another database: a transaction each, and nothing around it. */
const inserting = (source: DatabaseSync, target: DatabaseSync) => {
  target.exec("PRAGMA synchronous = NORMAL")
  const statements = inserts.map((insert) => target.prepare(insert))
  for (const statement of statements) statement.setAllowUnknownNamedParameters(true)
  return () => {
    const rows = source.prepare(latestRows).all().toReversed()
    return medianTime(1, () => {
      for (const row of rows) {
        target.exec("BEGIN IMMEDIATE")
        for (const statement of statements) statement.run(row)
        target.exec("COMMIT")
      }
    })
  }
}

/** Takes turns, so that both see the same load, and gives the median turn. */
const compareCommits = async (run: Run, file: string, copy: string) => {
  using source = new DatabaseSync(file)
  using target = new DatabaseSync(copy)
  const publish = publishing(run)
  const insert = inserting(source, target)
  const turns: Array<{ readonly cost: number; readonly yardstick: number }> = []
  for (let turn = 0; turn < 20; turn++) turns.push({ cost: await medianTime(1, publish), yardstick: await insert() })
  return turns.toSorted((a, b) => a.cost / a.yardstick - b.cost / b.yardstick)[10] ?? { cost: 0, yardstick: 0 }
}

/** From the first event to the moment at which the last subscriber has the last one. */
const deliverTo = (run: Run, subscribers: number) =>
  medianTime(rounds, () =>
    run(
      Effect.fnUntraced(function* (events) {
        const listening = yield* Effect.forkChild(
          Effect.all(
            Array.from({ length: subscribers }, () => Stream.runDrain(Stream.take(events.subscribe(Ticked), count))),
            { concurrency: "unbounded" },
          ),
          { startImmediately: true },
        )
        yield* Effect.yieldNow
        for (let tick = 0; tick < count; tick++) yield* events.publish(Ticked, { tick })
        yield* Fiber.join(listening)
      }),
    ),
  )

export const benchmarks: Benchmark[] = [
  {
    name: "1,000 durable events with a projector",
    yardstick: "bare inserts of the same rows",
    limit: 2,
    measure: () => withEvents((run, file) => withEvents((_, copy) => compareCommits(run, file, copy))),
  },
  {
    name: "1,000 events to a subscriber",
    yardstick: "publishing them to nobody",
    measure: () => withEvents(async (run) => ({ cost: await deliverTo(run, 1), yardstick: await deliverTo(run, 0) })),
  },
  {
    name: "1,000 events to 100 subscribers",
    yardstick: "the same events to one",
    limit: 100,
    measure: () => withEvents(async (run) => ({ cost: await deliverTo(run, 100), yardstick: await deliverTo(run, 1) })),
  },
]
