import type { Client, ClientOptions, Language } from "../client/Client.ts"
import type { Packages } from "../client/loadPackage.ts"
import type * as ProviderV1 from "../ProviderV1.ts"

/** Chooses the constructor of a client that fits the model. */
export type GetModel = (
  client: Client,
  modelID: string,
  options: ClientOptions,
  model: ProviderV1.Model,
) => Language | Promise<Language>

/** Values for the placeholders in a provider's address. */
export type GetValues = (options: ClientOptions) => Readonly<Record<string, string>>

/** What one directory can use, in the order in which it became available. */
export interface RegistryState {
  readonly providers: ReadonlyMap<string, ProviderV1.Info>
  /** The whole public catalogue, for suggestions. */
  readonly catalog: ReadonlyMap<string, ProviderV1.Info>
  readonly modelLoaders: ReadonlyMap<string, GetModel>
  readonly varsLoaders: ReadonlyMap<string, GetValues>
  readonly packages: Packages
  /** Clients by the digest of their settings, and the models made from them. They are filled while the engine runs. */
  readonly sdk: Map<string, Client>
  readonly models: Map<string, Language>
}
