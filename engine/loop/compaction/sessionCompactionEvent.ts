import * as Event from "../../foundation/event/Event.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"

/** From now on a summary stands for the older part of the conversation. */
export const Compacted = Event.define({ type: "session.compacted", schema: { sessionID: SessionID } })

export const Definitions = Event.inventory(Compacted)
