import * as Event from "./event/Event.ts"
import { optionalOmitted } from "./event/optionalOmitted.ts"
import { SessionID } from "./identifier/SessionID.ts"
import * as MessageError from "./MessageError.ts"

/** Something went wrong in a session, or for a whole directory when none is named. */
export const SessionError = Event.define({
  type: "session.error",
  schema: { sessionID: optionalOmitted(SessionID), error: optionalOmitted(MessageError.Info) },
})
