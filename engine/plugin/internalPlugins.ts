import { InstallationChannel } from "../foundation/environment/InstallationVersion.ts"
import type * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import type { ServerPlugin } from "./PluginHooks.ts"

export interface InternalPlugin {
  readonly name: string
  readonly server: ServerPlugin
}

/** Builds that aren't released try out what users of a release have to ask for. */
export const experimentalWebSocketsEnabled = (asked: boolean, channel = InstallationChannel): boolean =>
  asked || ["local", "dev", "beta"].includes(channel)

/** The plugins that come with the engine, the logins to providers, in load order. */
export const internalPlugins = (_flags: RuntimeFlags.Interface): ReadonlyArray<InternalPlugin> => []
