import { arch, platform, release } from "node:os"
import type { MergedConfig } from "../../config/MergedConfig.ts"
import type * as Auth from "../../foundation/credential/Auth.ts"
import { InstallationVersion } from "../../foundation/environment/InstallationVersion.ts"
import type { Variables } from "../../foundation/instance/Env.ts"
import type { ClientOptions } from "../client/Client.ts"
import type { Install } from "../client/loadPackage.ts"
import { own } from "../own.ts"
import type * as ProviderV1 from "../ProviderV1.ts"
import type { GetModel, GetValues } from "../registry/RegistryState.ts"

/** What a loader can look at. */
export interface Surroundings {
  readonly credentials: Auth.Credentials
  readonly config: MergedConfig
  /** Those of the directory. */
  readonly env: Variables
  readonly directory: string
  readonly install: Install
}

export interface Loaded {
  /** Makes the provider available even if nothing else did. */
  readonly autoload: boolean
  readonly options?: ClientOptions
  readonly getModel?: GetModel
  readonly vars?: GetValues
  /** Further models, found by asking the provider. */
  readonly discoverModels?: () => Promise<Readonly<Record<string, ProviderV1.Model>>>
  /** In place of the provider's models. */
  readonly models?: ProviderV1.Info["models"]
}

/** Prepares a provider that needs more than an address and a key. */
export type Loader = (provider: ProviderV1.Info, surroundings: Surroundings) => Loaded | Promise<Loaded>

export const credentialOf = (credentials: Auth.Credentials, id: string): Auth.Info | undefined => own(credentials, id)

export const apiCredentialOf = (credentials: Auth.Credentials, id: string) => {
  const credential = credentialOf(credentials, id)
  return credential?.type === "api" ? credential : undefined
}

export const configuredOptions = ({ config }: Surroundings, id: string): ClientOptions =>
  own(config.provider, id)?.options ?? {}

export const textOf = (value: unknown): string | undefined => (typeof value === "string" && value ? value : undefined)

/** The first of these variables that isn't empty. */
export const firstOf = (env: Variables, ...names: ReadonlyArray<string>): string | undefined =>
  names.map((name) => env[name]).find(Boolean)

/** The failure waits until somebody asks for a model. */
export const unavailable = (message: string): Loaded => ({
  autoload: false,
  getModel: () => {
    throw new Error(message)
  },
})

export const userAgent = (client?: string) =>
  ["tessaret/" + InstallationVersion, client, `(${platform()} ${release()}; ${arch()})`].filter(Boolean).join(" ")
