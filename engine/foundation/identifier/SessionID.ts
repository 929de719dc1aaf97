import * as Identifier from "./Identifier.ts"
import { identifierSchema } from "./identifierSchema.ts"

const schema = identifierSchema("ses", "SessionID")

/** "ses_" and a descending body: sessions sort the newest first. */
export const SessionID = Object.assign(schema, {
  descending: (given?: string) => schema.make(Identifier.descending("session", given)),
})
export type SessionID = typeof schema.Type
