import { assert, layer } from "@effect/vitest"
import { Cause, Effect, Exit, Schema } from "effect"
import * as Database from "../../foundation/database/Database.ts"
import { AbsolutePath } from "../../foundation/database/storedPath.ts"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import type { SessionID } from "../../foundation/identifier/SessionID.ts"
import * as ModelV2 from "../../provider/ModelV2.ts"
import * as ProviderV2 from "../../provider/ProviderV2.ts"
import * as Session from "../Session.ts"
import { inInstance, storeIn } from "../testing/sessionStore.ts"
import * as MessageUpdater from "./MessageUpdater.ts"
import * as SessionContextEpoch from "./SessionContextEpoch.ts"
import * as SessionEvent from "./SessionEvent.ts"
import * as SessionInput from "./SessionInput.ts"
import * as SessionMessage from "./SessionMessage.ts"
import * as SessionStore from "./SessionStore.ts"
import * as SystemContext from "./SystemContext.ts"

const model = { id: ModelV2.ID.make("opus"), providerID: ProviderV2.ID.anthropic }
const tokens = { input: 10, output: 2, reasoning: 0, cache: { read: 0, write: 0 } }
const { create: newID } = SessionMessage.ID

const machine = Effect.gen(function* () {
  const { db } = yield* Database.Service
  const events = yield* EventV2.Service
  const { id: sessionID } = yield* inInstance(Session.use.create())
  const admit = (text: string, delivery: "steer" | "queue" = "steer", id = newID()) =>
    SessionInput.admit(db, events, { id, sessionID, prompt: { text }, delivery })
  let clock = 1000
  const at = () => ({ sessionID, timestamp: clock++ })
  const messages = SessionStore.use.context(sessionID)
  return { db, events, sessionID, admit, at, messages }
})

const textsOf = (messages: ReadonlyArray<SessionMessage.Message>) =>
  messages.map((message) => ("text" in message ? message.text : message.type))

const defectOf = (exit: Exit.Exit<unknown, unknown>) => (Exit.isFailure(exit) ? Cause.squash(exit.cause) : undefined)

/** Everything that a step can bring, in the order of a real one. */
const step = Effect.fnUntraced(function* (
  events: EventV2.Interface,
  at: () => { sessionID: SessionID; timestamp: number },
) {
  const assistantMessageID = newID()
  const inStep = () => ({ ...at(), assistantMessageID })
  const call = (callID: string) => ({ ...inStep(), callID })
  const { publish } = events
  const { Reasoning, Step, Text, Tool } = SessionEvent
  yield* publish(Step.Started, { ...inStep(), agent: "build", model, snapshot: "before" })
  yield* publish(Reasoning.Started, { ...inStep(), reasoningID: "r" })
  yield* publish(Reasoning.Ended, {
    ...inStep(),
    reasoningID: "r",
    text: "Hm",
    providerMetadata: { a: { signature: "s" } },
  })
  yield* publish(Text.Started, { ...inStep(), textID: "t" })
  yield* publish(Text.Delta, { ...inStep(), textID: "t", delta: "I lo" })
  yield* publish(Text.Ended, { ...inStep(), textID: "t", text: "I look" })
  for (const callID of ["works", "fails", "never"]) {
    yield* publish(Tool.Input.Started, { ...call(callID), name: "read" })
    yield* publish(Tool.Input.Ended, { ...call(callID), text: '{"path":"a"}' })
  }
  const provider = { executed: false }
  for (const callID of ["works", "fails"])
    yield* publish(Tool.Called, { ...call(callID), tool: "read", input: { path: "a" }, provider })
  const output = { structured: { lines: 1 }, content: [{ type: "text" as const, text: "one" }] }
  yield* publish(Tool.Progress, { ...call("works"), ...output })
  yield* publish(Tool.Success, { ...call("works"), ...output, provider: { executed: true } })
  yield* publish(Tool.Failed, { ...call("fails"), error: { type: "unknown", message: "gone" }, provider })
  yield* publish(Tool.Success, { ...call("never"), ...output, provider })
  yield* publish(Step.Ended, { ...inStep(), finish: "tool-calls", cost: 1, tokens, snapshot: "after", files: ["a"] })
  return assistantMessageID
})

layer(storeIn())("a session that takes prompts while it works", (it) => {
  it.effect("has the same messages in its table as its events give", () =>
    Effect.gen(function* () {
      const { events, sessionID, admit, db, at, messages } = yield* machine
      yield* admit("Look")
      yield* SessionInput.promoteSteers(db, events, sessionID, 99)
      const first = yield* step(events, at)
      yield* events.publish(SessionEvent.Step.Started, { ...at(), assistantMessageID: newID(), agent: "build", model })
      const open = newID()
      yield* events.publish(SessionEvent.Step.Started, { ...at(), assistantMessageID: open, agent: "build", model })
      const error = { type: "unknown" as const, message: "The line was cut" }
      yield* events.publish(SessionEvent.Step.Failed, { ...at(), assistantMessageID: open, error })

      const { Durable } = SessionEvent
      const definitions = new Map(
        SessionEvent.DurableDefinitions.map((definition) => [
          EventV2.versionedType(definition.type, definition.durable.version),
          definition,
        ]),
      )
      const manifest = { definitions, schema: Durable }
      const history = yield* EventV2.readAggregate(db, { aggregateID: sessionID, limit: 100, manifest })
      const state: MessageUpdater.State = { messages: [] }
      for (const event of history.events) yield* MessageUpdater.update(MessageUpdater.memory(state), event)
      const stored = yield* messages
      assert.deepStrictEqual(stored, state.messages)

      const [, looked, cutOff, failed] = stored
      if (looked?.type !== "assistant" || cutOff?.type !== "assistant") return assert.fail("no steps")
      assert.deepStrictEqual([looked.id, looked.snapshot], [first, { start: "before", end: "after", files: ["a"] }])
      const tools = looked.content.flatMap((item) => (item.type === "tool" ? [item] : []))
      assert.deepStrictEqual(
        tools.map(({ state: { status, input }, provider }) => [status, input, provider?.executed]),
        [
          ["completed", { path: "a" }, true],
          ["error", { path: "a" }, false],
          ["pending", '{"path":"a"}', undefined],
        ],
      )
      assert.deepStrictEqual([cutOff.finish, cutOff.time.completed], [undefined, failed?.time.created])
      assert.deepInclude(failed, { finish: "error", error })
    }),
  )

  it.effect("takes up each prompt once, whoever asks and however often", () =>
    Effect.gen(function* () {
      const { events, sessionID, admit, db, messages } = yield* machine
      const id = newID()
      const both = yield* Effect.all([admit("One", "steer", id), admit("One", "steer", id)], { concurrency: 2 })
      assert.strictEqual(both[0].admittedSeq, both[1].admittedSeq)
      yield* admit("Later", "queue")
      const { admittedSeq: cutoff } = yield* admit("Two")
      yield* admit("Too late")
      const promoters = Array.from({ length: 3 }, () => SessionInput.promoteSteers(db, events, sessionID, cutoff))
      yield* Effect.all(promoters, { concurrency: "unbounded" })
      assert.deepStrictEqual(textsOf(yield* messages), ["One", "Two"])
      assert.isTrue(yield* SessionInput.promoteNextQueued(db, events, sessionID))
      assert.isFalse(yield* SessionInput.promoteNextQueued(db, events, sessionID))
      assert.deepStrictEqual(textsOf(yield* messages), ["One", "Two", "Later"])
      assert.isTrue(yield* SessionInput.hasPending(db, sessionID, "steer"))

      const [first] = yield* messages
      assert.deepStrictEqual([first?.id, first?.time.created], [id, both[0].timeCreated])
      const again = yield* admit("Something else", "steer", id)
      const expected = { sessionID, messageID: id, prompt: { text: "Something else" }, delivery: "steer" as const }
      assert.isFalse(SessionInput.equivalent(again, expected))
    }),
  )

  it.effect("refuses a prompt under the identifier of a message, and words for a session that is gone", () =>
    Effect.gen(function* () {
      const { events, sessionID, admit, at, db } = yield* machine
      const taken = newID()
      yield* events.publish(SessionEvent.AgentSwitched, { ...at(), messageID: taken, agent: "plan" })
      const conflict = yield* Effect.exit(admit("Mine", "steer", taken))
      assert.instanceOf(defectOf(conflict), SessionInput.LifecycleConflict)

      yield* Session.use.remove(sessionID)
      const late = yield* Effect.exit(
        events.publish(SessionEvent.Step.Started, { ...at(), assistantMessageID: newID(), agent: "build", model }),
      )
      assert.match(String(defectOf(late)), /Session not found/)
      assert.strictEqual(yield* EventV2.latestSequence(db, sessionID), -1)
    }),
  )

  it.effect("keeps what its own events say when it gets another title", () =>
    Effect.gen(function* () {
      const { events, sessionID, admit, at } = yield* machine
      const before = yield* Session.use.get(sessionID)
      yield* admit("Go")
      const location = { directory: AbsolutePath.make("/repository/elsewhere") }
      yield* events.publish(SessionEvent.Moved, { ...at(), location, subdirectory: "elsewhere" })
      yield* events.publish(SessionEvent.AgentSwitched, { ...at(), messageID: newID(), agent: "plan" })
      const { Updated } = yield* Effect.promise(() => import("../record/sessionEvents.ts"))
      yield* events.publish(Updated, { sessionID, info: { ...before, title: "New" } })
      const { title, agent, location: place, subpath } = (yield* SessionStore.use.get(sessionID))!
      assert.deepStrictEqual<unknown>([title, agent, place, subpath], ["New", "plan", location, "elsewhere"])
    }),
  )

  it.effect("forgets what came after the point that it was taken back to", () =>
    Effect.gen(function* () {
      const { events, sessionID, admit, at, db, messages } = yield* machine
      yield* admit("Waits", "queue")
      const kept = yield* admit("Kept")
      yield* SessionInput.promoteSteers(db, events, sessionID, 99)
      yield* admit("Dropped")
      yield* SessionInput.promoteSteers(db, events, sessionID, 99)
      yield* admit("Dropped too")
      const revert = { messageID: kept.id, diff: "", files: [] }
      yield* events.publish(SessionEvent.RevertEvent.Staged, { ...at(), revert })
      assert.deepStrictEqual((yield* SessionStore.use.get(sessionID))?.revert, revert)
      assert.deepStrictEqual(textsOf(yield* messages), ["Kept", "Dropped"])
      yield* events.publish(SessionEvent.RevertEvent.Committed, { ...at(), messageID: kept.id })
      assert.deepStrictEqual(textsOf(yield* messages), ["Kept"])
      assert.isUndefined((yield* SessionStore.use.get(sessionID))?.revert)
      assert.isFalse(yield* SessionInput.hasPending(db, sessionID, "steer"))
      assert.isTrue(yield* SessionInput.hasPending(db, sessionID, "queue"))
    }),
  )

  it.effect("tells the model of changes around it, and writes its system prompt anew after a compaction", () =>
    Effect.gen(function* () {
      const { events, sessionID, admit, at, db } = yield* machine
      const values: Record<string, string | undefined> = { "core/date": "Monday", "core/rules": "Be kind" }
      const source = (key: string, removed = false) =>
        SystemContext.make({
          key,
          codec: Schema.String,
          load: Effect.sync(() => values[key] ?? SystemContext.unavailable),
          baseline: (value) => `${key} is ${value}`,
          update: (previous, current) => `${key}: ${previous} became ${current}`,
          ...(removed && { removed: (value: string) => `${value} is gone` }),
        })
      let sources = [source("core/date"), source("core/rules", true)]
      const context = Effect.sync(() => SystemContext.combine(sources))
      const prepare = SessionContextEpoch.prepare(db, events, context, sessionID)
      const runner = (seq: number) => Effect.map(SessionStore.use.runnerContext(sessionID, seq), textsOf)

      const first = yield* SessionContextEpoch.initialize(db, context, sessionID)
      assert.strictEqual(first?.baseline, "core/date is Monday\n\ncore/rules is Be kind")
      assert.isUndefined(yield* SessionContextEpoch.initialize(db, context, sessionID))
      assert.deepStrictEqual(yield* prepare, first)

      yield* admit("Go")
      yield* SessionInput.promoteSteers(db, events, sessionID, 99)
      values["core/date"] = "Tuesday"
      values["core/rules"] = undefined
      assert.deepStrictEqual(yield* prepare, first)
      sources = [source("core/date")]
      assert.deepStrictEqual(yield* prepare, first)
      assert.deepStrictEqual(yield* runner(first!.baselineSeq), [
        "Go",
        "core/date: Monday became Tuesday",
        "Be kind is gone",
      ])

      const summary = { messageID: newID(), reason: "auto" as const, text: "So far", recent: "Go" }
      const { durable } = yield* events.publish(SessionEvent.Compaction.Ended, { ...at(), ...summary })
      values["core/date"] = undefined
      assert.deepStrictEqual(yield* prepare, first)
      assert.lengthOf(yield* runner(first!.baselineSeq), 4)
      values["core/date"] = "Wednesday"
      assert.deepStrictEqual(yield* prepare, { baseline: "core/date is Wednesday", baselineSeq: durable!.seq })
      assert.deepStrictEqual(yield* runner(durable!.seq), ["compaction", "Go"])
    }),
  )
})
