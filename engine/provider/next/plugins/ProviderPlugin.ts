/**
 * A plugin that knows something of providers: how to connect them, what their models need, how their client is made. What it
 * registers is gone with its scope.
 */
import type { Effect, Scope } from "effect"
import type * as EventV2 from "../../../foundation/event/EventV2.ts"
import type * as State from "../../../foundation/State.ts"
import type { Client, Language } from "../../client/Client.ts"
import type * as ModelV2 from "../../ModelV2.ts"
import type * as CatalogV2 from "../CatalogV2.ts"
import type * as Integration from "../Integration.ts"

/** All hooks of one call share the options: what one changes, the later ones see. */
interface Call {
  readonly model: ModelV2.Info
  readonly options: Record<string, unknown>
}

/** The first hooks that set `sdk` and `language` needn't have the last word. */
export interface SDKCall extends Call {
  /** The client package that the model names. */
  readonly package: string
  sdk?: Client | undefined
}

export interface LanguageCall extends Call {
  readonly sdk: Client
  language?: Language | undefined
}

type Hook<A> = (call: A) => Effect.Effect<void, unknown> | void
type Register<A> = (hook: Hook<A>) => Effect.Effect<State.Registration, never, Scope.Scope>

/** What the host of plugins gives to these. */
export interface ProviderHost {
  readonly catalog: Pick<CatalogV2.Interface, "transform" | "reload">
  readonly integration: Pick<Integration.Interface, "transform" | "reload" | "get"> & {
    readonly connection: Pick<Integration.Interface["connection"], "active" | "resolve">
  }
  /** For models that the model SDK calls. */
  readonly aisdk: { readonly sdk: Register<SDKCall>; readonly language: Register<LanguageCall> }
  readonly events: Pick<EventV2.Interface, "subscribe">
}

export interface ProviderPlugin<R = never> {
  readonly id: string
  readonly effect: (host: ProviderHost) => Effect.Effect<void, never, R | Scope.Scope>
}

export const define = <R = never>(plugin: ProviderPlugin<R>): ProviderPlugin<R> => plugin
