import { assert, describe, it } from "@effect/vitest"
import { Cause, Context, Deferred, Effect, Exit, Fiber, Layer, Logger, Schema, Scope, Stream } from "effect"
import * as Database from "../database/Database.ts"
import { AbsolutePath } from "../database/storedPath.ts"
import { TodoTable } from "../database/tables/session.ts"
import { ProjectID } from "../identifier/ProjectID.ts"
import * as DurableEvents from "./DurableEvents.ts"
import * as Event from "./Event.ts"
import * as EventV2 from "./EventV2.ts"
import * as Location from "./Location.ts"
import { addSession, projectTodos, TodoAdded } from "./testing/todoList.ts"

const Noted = Event.define({ type: "test.noted", schema: { text: Schema.String } })
const TodoRenamed = Event.define({ ...TodoAdded, type: "test.todo.renamed", schema: TodoAdded.data.fields })

const durable = { aggregate: "sessionID", version: 1 }
const Measured = Event.define({
  type: "test.measured",
  durable,
  schema: {
    sessionID: Schema.String,
    // @effect-diagnostics-next-line schemaNumber:off
    value: Schema.optional(Schema.Union([Schema.Number, Schema.Date])),
    details: Schema.optional(Schema.Unknown),
  },
})
const Unlisted = Event.define({ type: "test.unlisted", durable, schema: { sessionID: Schema.String } })

const session = "ses_1"

/** A store of its own for each test, with one session whose to-do list is kept by a projector. */
const withStore = <A, E>(
  test: Effect.Effect<A, E, EventV2.Service | Database.Service>,
  options: EventV2.Options = {},
) =>
  Effect.andThen(Effect.andThen(addSession(session), projectTodos), test).pipe(
    Effect.provide(
      EventV2.layerWith(options).pipe(
        Layer.provide(DurableEvents.layerOf([TodoAdded, TodoRenamed, Measured])),
        Layer.provideMerge(Database.layerFromPath(":memory:")),
      ),
    ),
  )

const add = (content: string) => EventV2.use.publish(TodoAdded, { sessionID: session, content })

/** What went wrong for good. */
const defectOf = <A>(effect: Effect.Effect<A, never, EventV2.Service>) =>
  Effect.map(Effect.exit(effect), (exit) => (Exit.isFailure(exit) ? String(Cause.squash(exit.cause)) : "nothing"))

const todos = Effect.gen(function* () {
  const { db } = yield* Database.Service
  const rows = yield* db.select({ content: TodoTable.content }).from(TodoTable)
  return rows.map(({ content }) => content)
})

/** The stored history of the session, as other engines would send it. */
const history = Effect.gen(function* () {
  const { db } = yield* Database.Service
  const rows = yield* db.all<Omit<EventV2.SerializedEvent, "data"> & { readonly data: string }>(
    "SELECT id, aggregate_id AS aggregateID, seq, type, data FROM event ORDER BY seq",
  )
  return rows.map((row) => ({ ...row, data: JSON.parse(row.data) as { readonly content: string } }))
})

describe("a durable event", () => {
  it.effect("is numbered, projected and stored in one transaction, or leaves no trace", () =>
    withStore(
      Effect.gen(function* () {
        const { db } = yield* Database.Service
        const events = yield* EventV2.Service
        const heard: Array<string> = []
        const stopListening = yield* events.listen(({ data }) => Effect.sync(() => heard.push(data.content)))
        yield* events.project(TodoAdded, ({ data }) => (data.content === "refused" ? Effect.fail("no") : Effect.void))

        assert.strictEqual(yield* EventV2.latestSequence(db, session), -1)
        const first = yield* add("one")
        assert.deepStrictEqual(first.durable, { aggregateID: session, seq: 0, version: 1 })
        assert.strictEqual(yield* defectOf(add("refused")), "no")
        const hook = (seq: number) => db.run("UPDATE session SET title = ?", [`Last changed by event ${seq}`])
        yield* events.publish(TodoAdded, { sessionID: session, content: "two" }, { commit: hook })

        assert.strictEqual(yield* EventV2.latestSequence(db, session), 1)
        assert.deepStrictEqual(yield* todos, ["one", "two"])
        yield* stopListening
        yield* add("three")
        assert.deepStrictEqual(heard, ["one", "two"])
        assert.deepStrictEqual(yield* db.values("SELECT title FROM session"), [["Last changed by event 1"]])
        const [stored] = yield* history
        const data = { sessionID: session, content: "one" }
        assert.deepStrictEqual(stored, { id: first.id, aggregateID: session, seq: 0, type: "test.todo.added.1", data })
      }),
    ),
  )

  it.effect("is stored once, whoever publishes it again", () =>
    withStore(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        const { id } = yield* add("one")
        const again = events.publish(TodoAdded, { sessionID: "ses_2", content: "one" }, { id })
        assert.include(yield* defectOf(again), `Event ${id} already exists at aggregate ses_1 sequence 0`)
      }),
    ),
  )

  it.effect("can be read back, or is refused", () =>
    withStore(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        const measure = (data: Omit<typeof Measured.data.Type, "sessionID">) =>
          events.publish(Measured, { sessionID: session, ...data })
        const readable = [{ value: 0.1 }, { value: undefined, details: { absent: undefined, list: [1] } }]
        yield* Effect.forEach(readable, measure)
        for (const value of [NaN, -Infinity, new Date(0)])
          assert.include(yield* defectOf(measure({ value })), "Event test.measured.1 can't be read back")
        const unlisted = events.publish(Unlisted, { sessionID: session })
        assert.include(yield* defectOf(unlisted), "Unknown durable event type test.unlisted.1")

        const stored = yield* events.durable({ aggregateID: session }).pipe(Stream.take(2), Stream.runCollect)
        assert.deepStrictEqual(
          stored.map(({ data }) => data),
          [
            { sessionID: session, value: 0.1 },
            { sessionID: session, details: { list: [1] } },
          ],
        )
        const { db } = yield* Database.Service
        assert.strictEqual(yield* EventV2.latestSequence(db, session), 1)
      }),
    ),
  )

  it.effect("that is stored is heard of, also when its publisher is interrupted meanwhile", () =>
    withStore(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        const heard: Array<unknown> = []
        const hear = ({ data }: Event.Envelope) => Effect.sync(() => heard.push(data.content))
        const stopListening = yield* events.listen((event) => Effect.andThen(Effect.yieldNow, hear(event)))
        const committing = yield* Deferred.make<void>()
        const commit = () => Effect.andThen(Deferred.succeed(committing, undefined), Effect.yieldNow)
        const publisher = yield* Effect.forkChild(
          events.publish(TodoAdded, { sessionID: session, content: "one" }, { commit }),
        )
        yield* Deferred.await(committing)
        yield* Fiber.interrupt(publisher)
        yield* stopListening
        assert.deepStrictEqual([yield* todos, heard], [["one"], ["one"]])
      }),
    ),
  )
})

describe("a durable stream", () => {
  it.effect("gives every event once and in order, to slow readers too, while many publish", () =>
    withStore(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        const total = 200
        const publishers = Array.from({ length: 8 }, (_, publisher) =>
          Effect.repeat(Effect.andThen(add(`from ${publisher}`), Effect.yieldNow), { times: total / 8 - 1 }),
        )
        /** Joins in later than the others, asks for events that may not exist yet, and takes its time. */
        const reader = Effect.fnUntraced(function* (after: number) {
          yield* Effect.repeat(Effect.yieldNow, { times: after * 3 })
          const seqs = yield* events.durable({ aggregateID: session, after }).pipe(
            Stream.take(total - after - 1),
            Stream.mapEffect(({ durable }) => Effect.as(Effect.yieldNow, durable?.seq)),
            Stream.runCollect,
          )
          assert.deepStrictEqual(
            seqs,
            Array.from(seqs, (_, index) => after + 1 + index),
          )
        })
        const readers = [-1, -1, 0, 20, 77, 150, 198].map(reader)
        yield* Effect.all([...publishers, ...readers], { concurrency: "unbounded", discard: true })
      }),
    ),
  )

  it.effect("gives an event once that is committed while the history is being read", () => {
    let meanwhile = Effect.void
    const beforeAggregateRead = () => {
      const now = meanwhile
      meanwhile = Effect.void
      return now
    }
    return withStore(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        yield* add("before")
        meanwhile = Effect.asVoid(Effect.provideService(add("meanwhile"), EventV2.Service, events))
        const contents = yield* events.durable({ aggregateID: session }).pipe(
          Stream.map(({ data }) => data.content),
          Stream.tap((content) => (content === "meanwhile" ? add("after") : Effect.void)),
          Stream.take(3),
          Stream.runCollect,
        )
        assert.deepStrictEqual(contents, ["before", "meanwhile", "after"])
      }),
      { beforeAggregateRead },
    )
  })

  it.effect("ends with the store, like every subscription", () =>
    Effect.gen(function* () {
      const scope = yield* Scope.make()
      const store = EventV2.layer.pipe(Layer.provide([DurableEvents.layerOf(), Database.layerFromPath(":memory:")]))
      const events = Context.get(yield* Layer.buildWithScope(store, scope), EventV2.Service)
      const bounded = yield* Scope.provide(EventV2.allBounded(events, 1), scope)
      const subscriptions = [events.durable({ aggregateID: session }), events.all, events.subscribe(Noted), bounded]
      const reading = yield* Effect.forkChild(
        Effect.forEach(subscriptions, (stream) => Stream.runCollect(stream), { concurrency: "unbounded" }),
        { startImmediately: true },
      )
      yield* Effect.yieldNow
      yield* Scope.close(scope, Exit.void)
      assert.deepStrictEqual(yield* Fiber.join(reading), [[], [], [], []])
    }),
  )
})

describe("delivery", () => {
  it.effect("goes on after a listener that fails for a stored event, and ends there for a plain one", () => {
    const logged: Array<unknown> = []
    const logger = Logger.make(({ message }) => logged.push(message))
    return withStore(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        const seen = yield* EventV2.allBounded(events, 10)
        const heard: Array<string> = []
        const listeners = [() => Effect.die("deaf"), ({ type }: Event.Envelope) => Effect.sync(() => heard.push(type))]
        yield* Effect.forEach(listeners, events.listen)

        const { id } = yield* add("one")
        assert.strictEqual(yield* defectOf(events.publish(Noted, { text: "unheard" })), "deaf")
        assert.deepStrictEqual(heard, [TodoAdded.type])
        assert.deepStrictEqual(logged, [["Event listener failed", { eventID: id, eventType: TodoAdded.type }]])
        const [first] = yield* Stream.runCollect(Stream.take(seen, 1))
        assert.strictEqual(first?.id, id)
      }).pipe(Effect.scoped, Effect.provide(Logger.layer([logger]))),
    )
  })

  it.effect("fails a subscriber that has no more room, and no other", () =>
    withStore(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        const [narrow, wide] = [yield* EventV2.allBounded(events, 2), yield* EventV2.allBounded(events, 5)]
        const texts = ["a", "b", "c", "d"]
        yield* Effect.forEach(texts, (text) => events.publish(Noted, { text }))
        const received: Array<string> = []
        const overflow = yield* Effect.flip(
          Stream.runForEach(narrow, ({ data }) => Effect.sync(() => received.push(data.text))),
        )
        assert.deepStrictEqual(received, ["a", "b"])
        assert.deepStrictEqual(overflow, new EventV2.SubscriberOverflow({ capacity: 2 }))
        const all = yield* Stream.runCollect(Stream.take(wide, 4))
        assert.deepStrictEqual(
          all.map(({ data }) => data.text),
          texts,
        )
      }).pipe(Effect.scoped),
    ),
  )

  it.effect("tells where an event happened, unless its publisher knows better", () =>
    withStore(
      Effect.gen(function* () {
        const [here, there] = ["/here", "/there"].map((directory) => ({ directory: AbsolutePath.make(directory) }))
        const publish = (options?: EventV2.PublishOptions) =>
          Effect.map(EventV2.use.publish(Noted, { text: "" }, options), ({ location }) => location)
        assert.isUndefined(yield* publish())
        const project = { id: ProjectID.global, directory: here!.directory }
        const inLocation = Effect.provideService(Location.Service, { ...here!, project })
        assert.deepStrictEqual(yield* inLocation(publish()), here)
        assert.deepStrictEqual(yield* inLocation(publish({ location: there! })), there)
      }),
    ),
  )
})

describe("a replay", () => {
  /** Three stored events, and a fourth one of another engine. */
  const prepared = Effect.gen(function* () {
    yield* Effect.forEach(["zero", "one", "two"], add)
    const stored = yield* history
    const next = { ...stored[2]!, id: EventV2.ID.create(), seq: 3, data: { sessionID: session, content: "three" } }
    return { one: stored[1]!, next }
  })

  const owner = Effect.gen(function* () {
    const { db } = yield* Database.Service
    return (yield* db.get<{ readonly owner_id: string | null }>("SELECT owner_id FROM event_sequence"))?.owner_id
  })

  const other = { sessionID: session, content: "other" }
  const diverged = "Replay diverged at aggregate ses_1 sequence 1"

  it.effect.each([
    {
      name: "of the next event is committed",
      event: ({ next }) => next,
      outcome: "nothing",
      after: { todos: 4, owner: null },
    },
    {
      name: "of a stored event changes nothing but a missing owner",
      event: ({ one }) => one,
      options: { ownerID: "wrk_x" },
      outcome: "nothing",
      after: { todos: 3, owner: "wrk_x" },
    },
    { name: "with another payload fails", event: ({ one }) => ({ ...one, data: other }), outcome: diverged },
    { name: "with another identifier fails", event: ({ one, next }) => ({ ...one, id: next.id }), outcome: diverged },
    {
      name: "of another type fails",
      event: ({ one }) => ({ ...one, type: "test.todo.renamed.1" }),
      outcome: diverged,
    },
    {
      name: "that leaves a gap fails",
      event: ({ next }) => ({ ...next, seq: 4 }),
      outcome: "Sequence mismatch for aggregate ses_1: expected 3, got 4",
    },
    {
      name: "of an event that is stored elsewhere fails",
      event: ({ one, next }) => ({ ...next, id: one.id }),
      outcome: "already exists at aggregate ses_1 sequence 1",
    },
    {
      name: "under a false aggregate fails",
      event: ({ next }) => ({ ...next, aggregateID: "ses_2" }),
      outcome: "Aggregate mismatch: expected ses_2, got ses_1",
    },
    {
      name: "of an unknown type fails",
      event: ({ next }) => ({ ...next, type: "test.todo.added.2" }),
      outcome: "Unknown durable event type test.todo.added.2",
    },
    {
      name: "from another engine than the owner is passed over",
      event: ({ next }) => next,
      claimed: "wrk_y",
      options: { ownerID: "wrk_x", publish: true },
      outcome: "nothing",
      after: { todos: 3, owner: "wrk_y" },
    },
    {
      name: "from another engine than the owner fails when the owner is strict",
      event: ({ next }) => next,
      claimed: "wrk_y",
      options: { strictOwner: true },
      outcome: "Replay owner mismatch for aggregate ses_1: expected wrk_y, got none",
    },
    {
      name: "from the owner is committed",
      event: ({ next }) => next,
      claimed: "wrk_x",
      options: { ownerID: "wrk_x", strictOwner: true },
      outcome: "nothing",
      after: { todos: 4, owner: "wrk_x" },
    },
  ] as ReadonlyArray<{
    readonly name: string
    readonly event: (events: Effect.Success<typeof prepared>) => EventV2.SerializedEvent
    readonly claimed?: string
    readonly options?: EventV2.ReplayOptions
    readonly outcome: string
    readonly after?: { readonly todos: number; readonly owner: string | null }
  }>)("$name", ({ event, claimed, options, outcome, after = { todos: 3, owner: claimed ?? null } }) =>
    withStore(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        const replayed = event(yield* prepared)
        if (claimed) yield* events.claim(session, claimed)
        const heard: Array<string> = []
        const stop = yield* events.listen(({ id }) => Effect.sync(() => heard.push(id)))
        assert.include(yield* defectOf(events.replay(replayed, options)), outcome)
        yield* stop
        assert.deepStrictEqual({ todos: (yield* todos).length, owner: yield* owner }, after)
        assert.deepStrictEqual(heard, [])
      }),
    ),
  )

  it.effect("alone changes what another engine writes, as long as that is followed", () =>
    withStore(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        const { next } = yield* prepared
        yield* events.claim(session, "wrk_x")
        const follow = Effect.gen(function* () {
          yield* events.follow("wrk_x")
          assert.include(yield* defectOf(add("three")), "Aggregate ses_1 is written by wrk_x")
          yield* events.replay(next, { ownerID: "wrk_x" })
        })
        yield* Effect.scoped(follow)
        yield* add("four")
        assert.strictEqual((yield* todos).length, 5)
      }),
    ),
  )

  it.effect("of a batch looks at all of it first, and is heard when asked for", () =>
    withStore(
      Effect.gen(function* () {
        const events = yield* EventV2.Service
        yield* Effect.forEach(["zero", "one", "two"], add)
        const batch = yield* history
        yield* events.remove(session)
        const gap = batch.with(2, { ...batch[2]!, seq: 4 })
        assert.include(yield* defectOf(events.replayAll(gap)), "Replay sequence mismatch at index 2: expected 2, got 4")
        const mixed = batch.with(2, { ...batch[2]!, aggregateID: "ses_2" })
        assert.include(yield* defectOf(events.replayAll(mixed)), "Replay events must belong to the same aggregate")
        assert.deepStrictEqual(yield* history, [])

        const { db } = yield* Database.Service
        yield* db.delete(TodoTable)
        const seen = yield* EventV2.allBounded(events, 3)
        assert.strictEqual(yield* events.replayAll(batch, { publish: true }), session)
        assert.deepStrictEqual(yield* history, batch)
        const heard = yield* Stream.runCollect(Stream.take(seen, 3))
        assert.deepStrictEqual(
          heard.map(({ durable }) => durable?.seq),
          [0, 1, 2],
        )
        assert.isUndefined(yield* events.replayAll([]))
      }).pipe(Effect.scoped),
    ),
  )
})

it.effect("a page of history holds the events that its reader knows, and tells whether more follow", () =>
  withStore(
    Effect.gen(function* () {
      const { db } = yield* Database.Service
      const events = yield* EventV2.Service
      for (const content of ["zero", "one", "two", "three"]) {
        yield* add(content)
        yield* events.publish(TodoRenamed, { sessionID: session, content })
      }
      const manifest = { definitions: Event.durable([TodoAdded]), schema: TodoAdded }
      const page = (after: number) =>
        Effect.map(EventV2.readAggregate(db, { aggregateID: session, after, limit: 2, manifest }), (read) => ({
          ...read,
          events: read.events.map(({ data, durable }) => [durable?.seq, data.content]),
        }))
      assert.deepStrictEqual(yield* page(0), {
        events: [
          [2, "one"],
          [4, "two"],
        ],
        hasMore: true,
      })
      assert.deepStrictEqual(yield* page(2), {
        events: [
          [4, "two"],
          [6, "three"],
        ],
        hasMore: false,
      })
    }),
  ),
)
