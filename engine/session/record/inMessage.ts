import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { MessageID } from "../../foundation/identifier/MessageID.ts"
import { PartID } from "../../foundation/identifier/PartID.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"

/** Every part says where it belongs. */
export const inMessage = { id: PartID, sessionID: SessionID, messageID: MessageID }

/** A part of a prompt belongs nowhere yet. */
export const whenSubmitted = { id: optionalOmitted(PartID) }
