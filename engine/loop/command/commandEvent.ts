/*
 * Pairs the type "command.executed" with the schema of its data and puts that definition into the
 * inventory for the events of commands.
 */
import { Schema } from "effect"
import * as Event from "../../foundation/event/Event.ts"
import { MessageID } from "../../foundation/identifier/MessageID.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"

/** A command was run, and this message answered it. */
export const Executed = Event.define({
  type: "command.executed",
  schema: { name: Schema.String, sessionID: SessionID, arguments: Schema.String, messageID: MessageID },
})

export const Definitions = Event.inventory(Executed)
