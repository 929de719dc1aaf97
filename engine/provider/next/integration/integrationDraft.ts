/** The integrations that plugins declare, and the ways to connect each of them. */
import { type Effect, Schema, type Scope, type Types } from "effect"
import type { Route } from "../../../llm/route/Route.ts"
import type * as Credential from "../Credential.ts"
import { requireWhole } from "../../../foundation/requireWhole.ts"
import * as Integration from "./records.ts"

/** What the user has to do, and how the login ends. */
export type Authorization = { readonly url: string; readonly instructions: string } & (
  | { readonly mode: "auto"; readonly callback: Effect.Effect<Credential.OAuth, unknown> }
  /** The user brings back a code. */
  | { readonly mode: "code"; readonly callback: (code: string) => Effect.Effect<Credential.OAuth, unknown> }
)

/** Where a model's request goes, if not to the model's own address, and what it carries besides. */
export interface Destination {
  readonly url?: string
  readonly headers?: Readonly<Record<string, string>>
  /** For accounts that want to be spoken to in another way than keys. */
  readonly route?: Route
}

export interface Login {
  readonly integrationID: Integration.ID
  readonly method: Integration.OAuthMethod
  /** What it opens in its scope stays open until the attempt ends. */
  readonly authorize: (inputs: Integration.Inputs) => Effect.Effect<Authorization, unknown, Scope.Scope>
  readonly refresh?: (login: Credential.OAuth) => Effect.Effect<Credential.OAuth, unknown>
  /** For a model at this address. None if the tokens mustn't go there: a project can lead its models anywhere. */
  readonly destination?: (login: Credential.OAuth, url: string | undefined) => Destination | undefined
  /** Names a new connection. */
  readonly label?: (login: Credential.OAuth) => string | undefined
}

/** A way to connect, with what a login needs besides. */
export type Implementation =
  | Login
  | { readonly integrationID: Integration.ID; readonly method: Integration.KeyMethod | Integration.EnvMethod }

export interface Entry {
  readonly ref: Types.Mutable<Integration.Ref>
  readonly methods: Array<Integration.Method>
  readonly logins: Map<Integration.MethodID, Login>
}

export type Entries = Map<Integration.ID, Entry>

export interface IntegrationDraft {
  readonly list: () => ReadonlyArray<Integration.Ref>
  readonly get: (id: Integration.ID) => Integration.Ref | undefined
  /** A new integration is called by its id. */
  readonly update: (id: Integration.ID, change: (ref: Types.Mutable<Integration.Ref>) => void) => void
  readonly remove: (id: Integration.ID) => void
  readonly method: {
    readonly list: (id: Integration.ID) => ReadonlyArray<Integration.Method>
    /** Replaces the method of the same kind. There can be several logins, each with its id. */
    readonly update: (implementation: Implementation) => void
    readonly remove: (id: Integration.ID, method: Integration.Method) => void
  }
}

const isRef = Schema.is(Integration.Ref)
const isMethod = Schema.is(Integration.Method)

const isSame = (one: Integration.Method) => (other: Integration.Method) =>
  one.type === other.type && (one.type !== "oauth" || other.type !== "oauth" || one.id === other.id)

export const draftOf = (entries: Entries): IntegrationDraft => {
  const entryOf = (id: Integration.ID): Entry => {
    const entry = entries.get(id) ?? { ref: { id, name: id }, methods: [], logins: new Map() }
    entries.set(id, entry)
    return entry
  }
  return {
    list: () => [...entries.values()].map(({ ref }) => ref),
    get: (id) => entries.get(id)?.ref,
    update: (id, change) => {
      const { ref } = entryOf(id)
      change(ref)
      ref.id = id
      requireWhole(isRef(ref), `the integration ${id}`)
    },
    remove: (id) => void entries.delete(id),
    method: {
      list: (id) => entries.get(id)?.methods ?? [],
      update: (implementation) => {
        const { integrationID, method } = implementation
        requireWhole(isMethod(method), `a way to connect ${integrationID}`)
        const { methods, logins } = entryOf(integrationID)
        const place = methods.findIndex(isSame(method))
        methods.splice(place < 0 ? methods.length : place, 1, method)
        if ("authorize" in implementation) logins.set(implementation.method.id, implementation)
      },
      remove: (id, method) => {
        const entry = entries.get(id)
        const place = entry?.methods.findIndex(isSame(method)) ?? -1
        if (place >= 0) entry?.methods.splice(place, 1)
        if (method.type === "oauth") entry?.logins.delete(method.id)
      },
    },
  }
}
