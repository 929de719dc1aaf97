import { assert, describe, layer } from "@effect/vitest"
import { Effect } from "effect"
import * as Database from "../../foundation/database/Database.ts"
import { MessageID } from "../../foundation/identifier/MessageID.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import type { Message } from "../record/Message.ts"
import type { CompactionPart } from "../record/Part.ts"
import * as Session from "../Session.ts"
import { answer, inInstance, partOf, question, storeIn, text } from "../testing/sessionStore.ts"
import { filterCompactedEffect } from "./filterCompacted.ts"
import { latest } from "./latest.ts"
import * as MessageCursor from "./MessageCursor.ts"
import * as MessageHistory from "./MessageHistory.ts"

const newSession = Effect.map(inInstance(Session.use.create()), ({ id }) => id)
const idsOf = (messages: ReadonlyArray<{ readonly info: Message }>) => messages.map(({ info }) => info.id)

/** A question at each of these moments. */
const ask = (sessionID: SessionID, times: ReadonlyArray<number>) =>
  Effect.forEach(times, (created) => Session.use.updateMessage(question(sessionID, { time: { created } })))

layer(storeIn())("the history of a session", (it) => {
  describe("in pages", () => {
    it.effect("holds every message once, also where many were made at one moment", () =>
      Effect.gen(function* () {
        const sessionID = yield* newSession
        const messages = yield* ask(
          sessionID,
          Array.from({ length: 12 }, (_, index) => Math.floor(index / 7)),
        )
        const pages: Array<MessageHistory.Page> = []
        let before: string | undefined
        do {
          const page = yield* MessageHistory.page({ sessionID, limit: 5, before })
          pages.unshift(page)
          before = page.cursor
        } while (before !== undefined)
        assert.deepStrictEqual(
          pages.map(({ items, more }) => [items.length, more]),
          [
            [2, false],
            [5, true],
            [5, true],
          ],
        )
        assert.deepStrictEqual(
          idsOf(pages.flatMap(({ items }) => items)),
          messages.map(({ id }) => id),
        )
      }),
    )

    it.effect("goes on around what is damaged, which can be removed", () =>
      Effect.gen(function* () {
        const sessionID = yield* newSession
        const [first, second, third, last] = yield* ask(sessionID, [1, 2, 3, 4])
        const parts = [text(last!, "one"), text(last!, "two"), text(last!, "three")]
        for (const part of parts) yield* Session.use.updatePart(part)
        const { db } = yield* Database.Service
        yield* db.run(`UPDATE message SET data = '{"role":"us' WHERE id = ?`, [first!.id])
        yield* db.run("UPDATE message SET data = '{}' WHERE id = ?", [third!.id])
        yield* db.run(`UPDATE part SET data = '{"type":"te' WHERE id = ?`, [parts[1]!.id])
        const { items } = yield* MessageHistory.page({ sessionID, limit: 5 })
        assert.deepStrictEqual(idsOf(items), [second!.id, last!.id])
        assert.deepStrictEqual<unknown>(items[1]!.parts, [parts[0], parts[2]])
        yield* Session.use.removeMessage({ sessionID, messageID: last!.id })
        assert.deepStrictEqual(idsOf((yield* MessageHistory.page({ sessionID, limit: 5 })).items), [second!.id])
      }),
    )

    it.effect("tells a session without messages from a missing one", () =>
      Effect.gen(function* () {
        const page = yield* MessageHistory.page({ sessionID: yield* newSession, limit: 5 })
        assert.deepStrictEqual(page, { items: [], more: false })
        const sessionID = SessionID.make("ses_none")
        const error = yield* Effect.flip(MessageHistory.page({ sessionID, limit: 5 }))
        assert.strictEqual(error.message, "Session not found: ses_none")
        assert.deepStrictEqual(yield* MessageHistory.stream(sessionID), [])
      }),
    )

    it("continues at cursors only", () => {
      const mark = { id: MessageID.make("msg_é?>"), time: 1.5 }
      const cursor = MessageCursor.encode(mark)
      assert.strictEqual(cursor, Buffer.from(JSON.stringify(mark)).toString("base64url"))
      assert.deepStrictEqual(MessageCursor.decode(cursor), mark)
      const forged = [{ id: "prt_1", time: 1 }, { id: "msg_1", time: -1 }, { id: "msg_1" }].map((value) =>
        Buffer.from(JSON.stringify(value)).toString("base64url"),
      )
      for (const text of ["", "%%%", ...forged]) assert.throws(() => MessageCursor.decode(text))
    })
  })

  describe("after a compaction", () => {
    /** Two turns, a compaction that may keep the second of them, and its summary. */
    const compacted = Effect.fnUntraced(function* (
      keepsTurn: boolean,
      summary: Parameters<typeof answer>[1],
      isDeleted = false,
    ) {
      const sessionID = yield* newSession
      const { updateMessage, updatePart } = Session.use
      const first = question(sessionID, { time: { created: 1 } })
      const firstAnswer = answer(first, { time: { created: 2 } })
      const second = question(sessionID, { time: { created: 3 } })
      const secondAnswer = answer(second, { time: { created: 4 } })
      const request = question(sessionID, { time: { created: 5 } })
      const reply = answer(request, { time: { created: 6 }, summary: true, finish: "stop", ...summary })
      const next = question(sessionID, { time: { created: 7 } })
      const messages = [first, firstAnswer, second, secondAnswer, request, reply, next]
      yield* Effect.forEach(messages, updateMessage)
      const tail = keepsTurn ? { tail_start_id: second.id } : {}
      yield* updatePart(partOf<CompactionPart>(request, { type: "compaction", auto: true, ...tail }))
      if (isDeleted) yield* Session.use.removeMessage({ sessionID, messageID: second.id })
      const seen = idsOf(yield* filterCompactedEffect(sessionID))
      return seen.map((id) => messages.findIndex((message) => message.id === id) + 1)
    })

    it.effect("begins with the summary, then what was kept", () =>
      Effect.gen(function* () {
        assert.deepStrictEqual(yield* compacted(false, {}), [5, 6, 7])
        assert.deepStrictEqual(yield* compacted(true, {}), [5, 6, 3, 4, 7])
        assert.deepStrictEqual(yield* compacted(true, {}, true), [5, 6, 4, 7])
        assert.deepStrictEqual(yield* compacted(false, { finish: undefined }), [1, 2, 3, 4, 5, 6, 7])
      }),
    )

    it.effect("isn't read any further back", () =>
      Effect.gen(function* () {
        const { db } = yield* Database.Service
        const sessionID = yield* newSession
        const old = yield* ask(
          sessionID,
          Array.from({ length: 60 }, (_, index) => index),
        )
        const request = question(sessionID)
        yield* Session.use.updateMessage(request)
        yield* Session.use.updatePart(partOf<CompactionPart>(request, { type: "compaction", auto: true }))
        yield* Session.use.updateMessage(answer(request, { summary: true, finish: "stop" }))
        yield* db.run("UPDATE message SET data = 'unreadable' WHERE id = ?", [old[0]!.id])
        assert.lengthOf(yield* filterCompactedEffect(sessionID), 2)
      }),
    )
  })

  it("tells what remains to be done since the last answer, whatever identifiers compare like", () => {
    const at = (id: string, created: number) => ({ id: MessageID.make(id), time: { created } })
    const sessionID = SessionID.make("ses_1")
    const old = question(sessionID, at("msg_ffff", 1))
    const finished = answer(old, { ...at("msg_fffff", 2), finish: "stop" })
    const user = question(sessionID, at("msg_0001", 3))
    const unfinished = answer(user, at("msg_0002", 4))
    const task = partOf<CompactionPart>(user, { type: "compaction", auto: false })
    const history = [
      { info: unfinished, parts: [] },
      { info: old, parts: [partOf<CompactionPart>(old, { type: "compaction", auto: false })] },
      { info: user, parts: [text(user, "Hello"), task] },
      { info: finished, parts: [] },
    ]
    assert.deepStrictEqual(latest(history), { user, assistant: unfinished, finished, tasks: [task] })
    assert.deepStrictEqual(latest([]), { user: undefined, assistant: undefined, finished: undefined, tasks: [] })
  })
})
