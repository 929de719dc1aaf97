import { assert, describe, it } from "@effect/vitest"
import { GlobalBus, type GlobalEvent } from "./GlobalBus.ts"
import * as Identifier from "../identifier/Identifier.ts"

describe("GlobalBus", () => {
  it("gives every event an identifier before its listeners hear of it", () => {
    const heard: Array<string | undefined> = []
    const listener = ({ payload }: GlobalEvent) => void heard.push(payload.id)
    GlobalBus.on("event", listener)
    GlobalBus.emit("event", { payload: { id: "evt_own", type: "a" } })
    const syncEvent = { id: "evt_stored", type: "a.1", seq: 0, aggregateID: "ses_1", data: {} }
    GlobalBus.emit("event", { payload: { type: "sync", syncEvent } })
    GlobalBus.emit("event", { payload: { type: "a", properties: {} } })
    GlobalBus.off("event", listener)
    assert.deepStrictEqual(heard.slice(0, 2), ["evt_own", "evt_stored"])
    assert.match(heard[2]!, /^evt_[\da-f]{12}\w{14}$/)
  })
})

describe("Identifier", () => {
  it("keeps a given identifier of its kind, and refuses others", () => {
    assert.strictEqual(Identifier.ascending("session", "ses_1"), "ses_1")
    assert.throws(() => Identifier.descending("message", "ses_1"), "ID ses_1 does not start with msg")
  })

  it("tells when it was made", () => {
    const time = Date.UTC(2026, 0, 5)
    assert.strictEqual(Identifier.timestamp(Identifier.create("con", "ascending", time)), time % 2 ** 36)
  })
})
