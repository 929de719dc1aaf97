/** Permissions of the newer generation: an agent wants to do something to some resources. */
import { Schema } from "effect"
import { type Rule, Ruleset, Verdict } from "../../config/next/document/ConfigPermission.ts"
import * as Event from "../../foundation/event/Event.ts"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { AgentID } from "../../foundation/identifier/AgentID.ts"
import * as Identifier from "../../foundation/identifier/Identifier.ts"
import { identifierSchema } from "../../foundation/identifier/identifierSchema.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import * as Wildcard from "../../foundation/Wildcard.ts"
import { matcherOf } from "../ruledFiles.ts"

export { Rule, Ruleset, Verdict as Effect } from "../../config/next/document/ConfigPermission.ts"

const { String } = Schema

const schema = identifierSchema("per", "PermissionV2.ID")

export const ID = Object.assign(schema, {
  create: (given?: string) => schema.make(given ?? Identifier.ascending("permission")),
})
export type ID = typeof schema.Type

/** What asks. */
export const Source = Schema.Union([
  Schema.Struct({ type: Schema.Literal("tool"), messageID: String, callID: String }),
]).annotate({ identifier: "PermissionV2.Source" })
export type Source = typeof Source.Type

const question = {
  sessionID: SessionID,
  action: String,
  /** What it is done to: commands, paths, addresses. */
  resources: Schema.Array(String),
  /** What the answer "always" allows for good. */
  save: optionalOmitted(Schema.Array(String)),
  /** Details to show. */
  metadata: optionalOmitted(Schema.Record(String, Schema.Unknown)),
  source: optionalOmitted(Source),
}

export const Request = Schema.Struct({ id: ID, ...question }).annotate({ identifier: "PermissionV2.Request" })
export type Request = typeof Request.Type

export const AssertInput = Schema.Struct({
  id: optionalOmitted(ID),
  ...question,
  agent: optionalOmitted(AgentID),
}).annotate({ identifier: "PermissionV2.AssertInput" })
export type AssertInput = typeof AssertInput.Type

export const Reply = Schema.Literals(["once", "always", "reject"]).annotate({ identifier: "PermissionV2.Reply" })
export type Reply = typeof Reply.Type

export const ReplyInput = Schema.Struct({
  requestID: ID,
  reply: Reply,
  /** What the user has to say about a rejection. */
  message: optionalOmitted(String),
}).annotate({ identifier: "PermissionV2.ReplyInput" })
export type ReplyInput = typeof ReplyInput.Type

export const AskResult = Schema.Struct({ id: ID, effect: Verdict }).annotate({ identifier: "PermissionV2.AskResult" })
export type AskResult = typeof AskResult.Type

/** For sessions whose agent can't be found. */
export const missingAgentPermissions: Ruleset = [{ action: "*", resource: "*", effect: "deny" }]

/** The user rejected without a word, or the service ended while the request waited. */
export class DeclinedError extends Schema.TaggedError<DeclinedError>()("PermissionV2.DeclinedError", {}) {}

/** The user rejected and said why. */
export class CorrectedError extends Schema.TaggedError<CorrectedError>()("PermissionV2.CorrectedError", {
  feedback: String,
}) {}

/** A rule forbids it. */
export class BlockedError extends Schema.TaggedError<BlockedError>()("PermissionV2.BlockedError", { rules: Ruleset }) {}

/** No request of that identifier waits. */
export class NotFoundError extends Schema.TaggedError<NotFoundError>()("PermissionV2.NotFoundError", {
  requestID: ID,
}) {}

export const Asked = Event.define({ type: "permission.v2.asked", schema: Request.fields })

export const Replied = Event.define({
  type: "permission.v2.replied",
  schema: { sessionID: SessionID, requestID: ID, reply: Reply },
})

export const Definitions = Event.inventory(Asked, Replied)

/** Later rulesets decide over earlier ones. */
export const merge = (...rulesets: ReadonlyArray<Ruleset>): Ruleset => rulesets.flat()

/** What no rule speaks of is asked. */
const lastOf = (rules: Ruleset, action: string, isMeant: (resource: string) => boolean): Rule =>
  rules.findLast((rule) => Wildcard.match(action, rule.action) && isMeant(rule.resource)) ?? {
    action,
    resource: "*",
    effect: "ask",
  }

/** The rule that decides. */
export const evaluate = (action: string, resource: string, rules: Ruleset): Rule =>
  lastOf(rules, action, (written) => Wildcard.match(resource, written))

/** The same at a location with this directory, where rules may name a file by its whole path, too. */
export const evaluateIn = (directory: string, action: string, resource: string, rules: Ruleset): Rule =>
  lastOf(rules, action, matcherOf(action, resource, directory))
