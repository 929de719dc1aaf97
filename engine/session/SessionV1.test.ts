/*
 * Holds the record schemas to what they accept, fill in and leave out. The tests start from one
 * valid question or an answer to it and change a single thing, so that a refusal has only one
 * possible cause. Decoding shows defaults and refusals, encoding shows what is written. The last
 * test takes a thrown error through its plain form to the encoded one.
 */
import { assert, describe, it } from "vitest"
import { Schema } from "effect"
import { answer, partOf, question } from "./testing/sessionStore.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"
import * as SessionV1 from "./SessionV1.ts"

const user = question(SessionID.make("ses_1"))
/**
 * Turns a refusal into false instead of an exception, so both outcomes can be asserted alike.
 */
const reads = (schema: Schema.Codec<any, any>, value: unknown) =>
  Schema.decodeUnknownExit(schema)(value)._tag === "Success"

describe("session records", () => {
  it("ask twice more for an answer in the wanted form, unless they say otherwise", () => {
    const format = { type: "json_schema", schema: { type: "object" } }
    // Only the `json_schema` format has a count. For another format this gives false, which
    // matches neither expected number.
    const retries = (value: object) => {
      const decoded = Schema.decodeUnknownSync(SessionV1.Format)(value)
      return decoded.type === "json_schema" && decoded.retryCount
    }
    // The default of 2 fills in for a missing count only: an explicit 0 stays 0.
    assert.deepStrictEqual([retries(format), retries({ ...format, retryCount: 0 })], [2, 0])
  })

  it("leave out on their way what has no value", () => {
    // One key without a value at the top and one nested: both must be gone, since a strict
    // comparison tells an undefined key from a missing one.
    const message = { ...user, system: undefined, model: { ...user.model, variant: undefined } }
    assert.deepStrictEqual<unknown>(Schema.encodeSync(SessionV1.Info)(message), user)
  })

  it("are refused when they are of no known kind or belong nowhere", () => {
    const part = partOf<SessionV1.SnapshotPart>(user, { type: "snapshot", snapshot: "abc" })
    assert.isTrue(reads(SessionV1.Part, part))
    assert.isFalse(reads(SessionV1.Part, { ...part, type: "step" }))
    // An identifier of a message doesn't pass for that of a part.
    assert.isFalse(reads(SessionV1.Part, { ...part, id: "msg_1" }))
    // The time of a question may be a fraction of a millisecond, that of an answer may not.
    assert.isTrue(reads(SessionV1.Info, { ...user, time: { created: 0.5 } }))
    assert.isFalse(reads(SessionV1.Info, { ...answer(user), time: { created: 0.5 } }))
    const error = { name: "MessageOutputLengthError", data: {} }
    assert.isTrue(reads(SessionV1.Info, { ...answer(user), error }))
    assert.isFalse(reads(SessionV1.Info, { ...answer(user), error: { ...error, name: "OtherError" } }))
  })

  it("keep of a thrown error its name and facts", () => {
    const error = new SessionV1.APIError({ message: "No", isRetryable: false, statusCode: undefined })
    assert.instanceOf(error, Error)
    // The check works on the plain object too, which is no longer an instance of the class.
    assert.isTrue(SessionV1.APIError.isInstance(error.toObject()))
    assert.isFalse(SessionV1.AbortedError.isInstance(error))
    assert.deepStrictEqual(Schema.encodeSync(SessionV1.APIError.Schema)(error.toObject()), {
      name: "APIError",
      data: { message: "No", isRetryable: false },
    })
  })
})
