import { ascendingIdentifier } from "./identifierSchema.ts"

export const MessageID = ascendingIdentifier("message", "MessageID")
export type MessageID = typeof MessageID.Type
