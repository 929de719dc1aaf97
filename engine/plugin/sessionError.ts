import { Schema } from "effect"
import * as Event from "../foundation/event/Event.ts"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"

/** Something went wrong in a session, or for a whole directory when none is named. */
export const SessionError = Event.define({
  type: "session.error",
  schema: {
    sessionID: optionalOmitted(SessionID),
    error: Schema.Struct({ name: Schema.String, data: Schema.Unknown }),
  },
})
