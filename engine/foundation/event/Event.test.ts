import { assert, describe, it } from "vitest"
import { Schema } from "effect"
import { AbsolutePath } from "../database/storedPath.ts"
import * as Event from "./Event.ts"
import * as TuiEvent from "./TuiEvent.ts"

const schema = { sessionID: Schema.String }
const created = (version: number) =>
  Event.define({ type: "session.created", durable: { aggregate: "sessionID", version }, schema })
const [first, second] = [created(1), created(2)]
const plain = Event.define({ type: "session.created", schema })
const other = Event.define({ type: "session.idle", schema })

describe("an event", () => {
  it("travels without the fields that it lacks", () => {
    const event = {
      id: Event.ID.create(),
      metadata: undefined,
      type: other.type,
      location: { directory: AbsolutePath.make("/a"), workspaceID: undefined },
      data: { sessionID: "ses_1" },
    }
    const encoded = Schema.encodeSync(other)(event)
    assert.deepStrictEqual(Object.keys(encoded), ["id", "type", "location", "data"])
    assert.deepStrictEqual(encoded.location, { directory: AbsolutePath.make("/a") })
  })

  it.each([{ id: "msg_1" }, { type: "session.created" }, { data: {} }, { durable: { seq: 1 } }])(
    "is refused with %o",
    (fault) => {
      const event = { id: "evt_1", type: "session.idle", data: { sessionID: "ses_1" } }
      assert.throws(() => Schema.decodeUnknownSync(other)({ ...event, ...fault }))
    },
  )
})

describe("inventories", () => {
  it("know the newest definition of a type, at the place of the first", () => {
    for (const versions of [
      [first, second],
      [second, first, second],
    ])
      assert.deepStrictEqual([...Event.latest([...versions, other]).values()], [second, other])
  })

  it("know every version of a durable event", () => {
    const definitions = Event.durable([first, other, second])
    assert.deepStrictEqual([...definitions.keys()], ["session.created.1", "session.created.2"])
    assert.strictEqual(definitions.get("session.created.1"), first)
    assert.notProperty(definitions, "set")
  })

  it("refuse two definitions of one event", () => {
    const twice = "Duplicate latest event definition for session.created"
    assert.throws(() => Event.latest([first, created(1)]), twice)
    assert.throws(() => Event.latest([first, plain]), twice)
    assert.throws(() => Event.durable([first, first]), "Duplicate durable event definition for session.created.1")
  })
})

it("a toast stays for five seconds unless it says otherwise", () => {
  const decode = Schema.decodeUnknownSync(TuiEvent.ToastShow.data)
  const toast = { message: "Saved", variant: "success" }
  assert.deepStrictEqual(decode(toast), { ...toast, duration: 5000 } as never)
  assert.throws(() => decode({ ...toast, duration: 0 }))
})
