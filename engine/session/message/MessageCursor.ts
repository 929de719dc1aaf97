/** Marks the oldest message of a page, for a client that wants the ones before it. */
import { Schema } from "effect"
import { MessageID } from "../../foundation/identifier/MessageID.ts"

const Mark = Schema.Struct({
  id: MessageID,
  time: Schema.Finite.check(Schema.isGreaterThanOrEqualTo(0)),
})
export type Mark = typeof Mark.Type

const Text = Schema.StringFromBase64Url.pipe(Schema.decodeTo(Schema.fromJsonString(Mark)))

export const encode = Schema.encodeSync(Text)

/** Throws when the text is no cursor. */
export const decode = Schema.decodeUnknownSync(Text)
