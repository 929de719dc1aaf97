/** An agent asks the user for a permission, and the user answers. */
import { Schema } from "effect"
import * as Event from "../foundation/event/Event.ts"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"
import * as Identifier from "../foundation/identifier/Identifier.ts"
import { identifierSchema } from "../foundation/identifier/identifierSchema.ts"
import { ProjectID } from "../foundation/identifier/ProjectID.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"
import { Ruleset } from "./PermissionRule.ts"

const { String } = Schema

const schema = identifierSchema("per", "PermissionID")

export const ID = Object.assign(schema, {
  ascending: (given?: string) => schema.make(given ?? Identifier.ascending("permission")),
})
export type ID = typeof schema.Type

/** The tool call that asks. */
const ToolCall = Schema.Struct({ messageID: String, callID: String })

const question = {
  sessionID: SessionID,
  permission: String,
  /** What the permission is wanted for. */
  patterns: Schema.Array(String),
  /** Details to show, such as a difference between files. */
  metadata: Schema.Record(String, Schema.Unknown),
  /** What the answer "always" allows from then on. */
  always: Schema.Array(String),
  tool: optionalOmitted(ToolCall),
}

export const Request = Schema.Struct({ id: ID, ...question }).annotate({ identifier: "PermissionRequest" })
export type Request = typeof Request.Type

export const AskInput = Schema.Struct({ id: optionalOmitted(ID), ...question, ruleset: Ruleset }).annotate({
  identifier: "PermissionAskInput",
})
export type AskInput = typeof AskInput.Type

export const Reply = Schema.Literals(["once", "always", "reject"])
export type Reply = typeof Reply.Type

const answer = {
  reply: Reply,
  /** What the user has to say about a rejection. */
  message: optionalOmitted(String),
}

export const ReplyBody = Schema.Struct(answer).annotate({ identifier: "PermissionReplyBody" })
export type ReplyBody = typeof ReplyBody.Type

export const ReplyInput = Schema.Struct({ requestID: ID, ...answer }).annotate({ identifier: "PermissionReplyInput" })
export type ReplyInput = typeof ReplyInput.Type

export const Approval = Schema.Struct({ projectID: ProjectID, patterns: Schema.Array(String) }).annotate({
  identifier: "PermissionApproval",
})
export type Approval = typeof Approval.Type

export const Asked = Event.define({ type: "permission.asked", schema: Request.fields })

export const Replied = Event.define({
  type: "permission.replied",
  schema: { sessionID: SessionID, requestID: ID, reply: Reply },
})

export const Definitions = Event.inventory(Asked, Replied)
