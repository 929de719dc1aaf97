import { identifierSchema } from "./identifierSchema.ts"

/** "ses_" and a descending body: sessions sort the newest first. */
export const SessionID = identifierSchema("ses", "SessionID")
export type SessionID = typeof SessionID.Type
