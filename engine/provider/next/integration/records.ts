/** Accounts and keys that the user connects: the ways to do it, what is asked on the way, and how an attempt goes. */
import { Schema } from "effect"
import * as Event from "../../../foundation/event/Event.ts"
import { optionalOmitted } from "../../../foundation/event/optionalOmitted.ts"
import * as Identifier from "../../../foundation/identifier/Identifier.ts"
import * as Connection from "../Connection.ts"
import { IntegrationID, MethodID } from "../../integrationIDs.ts"

export { IntegrationID as ID, MethodID } from "../../integrationIDs.ts"

const { Array, Finite, Literal, Literals, String, Struct, Union } = Schema

/** A prompt applies when the answer under `key` is this one, or isn't. Clients see to it. */
export const When = Struct({ key: String, op: Literals(["eq", "neq"]), value: String }).annotate({
  identifier: "Integration.When",
})
export type When = typeof When.Type

export const TextPrompt = Struct({
  type: Literal("text"),
  /** The name of the answer. */
  key: String,
  message: String,
  placeholder: optionalOmitted(String),
  when: optionalOmitted(When),
}).annotate({ identifier: "Integration.TextPrompt" })

export const SelectPrompt = Struct({
  type: Literal("select"),
  key: String,
  message: String,
  options: Array(Struct({ label: String, value: String, hint: optionalOmitted(String) })),
  when: optionalOmitted(When),
}).annotate({ identifier: "Integration.SelectPrompt" })

export const Prompt = Union([TextPrompt, SelectPrompt]).annotate({ identifier: "Integration.Prompt" })
export type Prompt = typeof Prompt.Type

export const OAuthMethod = Struct({
  id: MethodID,
  type: Literal("oauth"),
  label: String,
  prompts: optionalOmitted(Array(Prompt)),
}).annotate({ identifier: "Integration.OAuthMethod" })
export type OAuthMethod = typeof OAuthMethod.Type

/** The user pastes a key. */
export const KeyMethod = Struct({ type: Literal("key"), label: optionalOmitted(String) }).annotate({
  identifier: "Integration.KeyMethod",
})
export type KeyMethod = typeof KeyMethod.Type

/** Any of these variables holds a key. */
export const EnvMethod = Struct({ type: Literal("env"), names: Array(String) }).annotate({
  identifier: "Integration.EnvMethod",
})
export type EnvMethod = typeof EnvMethod.Type

export const Method = Union([OAuthMethod, KeyMethod, EnvMethod]).annotate({ identifier: "Integration.Method" })
export type Method = typeof Method.Type

/** The answers to the prompts of a method, by their keys. */
export const Inputs = Schema.Record(String, String).annotate({ identifier: "Integration.Inputs" })
export type Inputs = typeof Inputs.Type

export const Ref = Struct({ id: IntegrationID, name: String }).annotate({ identifier: "Integration.Ref" })
export type Ref = typeof Ref.Type

export class Info extends Schema.Class<Info>("Integration.Info")({
  id: IntegrationID,
  name: String,
  methods: Array(Method),
  connections: Array(Connection.Info),
}) {}

const attemptID = String.pipe(Schema.brand("Integration.AttemptID"))

export const AttemptID = Object.assign(attemptID, {
  create: () => attemptID.make(Identifier.create("con", "ascending")),
})
export type AttemptID = typeof attemptID.Type

/** In milliseconds since 1970. */
const time = Struct({ created: Finite, expires: Finite })

/** An authorisation that the user has begun. */
export class Attempt extends Schema.Class<Attempt>("Integration.Attempt")({
  attemptID: AttemptID,
  /** Where the user grants it. */
  url: String,
  instructions: String,
  /** With "code", the user brings one back. */
  mode: Literals(["auto", "code"]),
  time,
}) {}

export const AttemptStatus = Union([
  Struct({ status: Literal("pending"), time }),
  Struct({ status: Literal("complete"), time }),
  Struct({ status: Literal("failed"), message: String, time }),
  Struct({ status: Literal("expired"), time }),
]).annotate({ identifier: "Integration.AttemptStatus" })
export type AttemptStatus = typeof AttemptStatus.Type

/** The integrations, their methods or some connection changed. */
const Updated = Event.define({ type: "integration.updated", schema: {} })

const ConnectionUpdated = Event.define({
  type: "integration.connection.updated",
  schema: { integrationID: IntegrationID },
})

export { integrationEvents as Event }
const integrationEvents = { Updated, ConnectionUpdated, Definitions: Event.inventory(Updated, ConnectionUpdated) }
