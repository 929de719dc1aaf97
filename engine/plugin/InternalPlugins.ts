/**
 * The plugins that come with the engine: its logins to providers. They lean on much that leans on plugins, so that the
 * application lists them here; a test hands in those that it needs:
 *
 *     LayerNode.compile(Plugin.node, [[InternalPlugins.node, InternalPlugins.layerOf(() => [])]])
 */
import { Context, Layer } from "effect"
import { InstallationChannel } from "../foundation/environment/InstallationVersion.ts"
import type * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import { unbound } from "../foundation/service/LayerNode.ts"
import { tags } from "../foundation/service/Node.ts"
import type { ServerPlugin } from "./PluginHooks.ts"

export interface InternalPlugin {
  readonly name: string
  readonly server: ServerPlugin
}

/** In load order. */
export type Interface = (flags: RuntimeFlags.Interface) => ReadonlyArray<InternalPlugin>

export class Service extends Context.Service<Service, Interface>()("@tessaret/InternalPlugins") {}

export const layerOf = (internalPlugins: Interface) => Layer.succeed(Service, internalPlugins)

export const node = unbound(Service, tags.values.global)

/** Builds that aren't released try out what users of a release have to ask for. */
export const experimentalWebSocketsEnabled = (asked: boolean, channel = InstallationChannel): boolean =>
  asked || ["local", "dev", "beta"].includes(channel)
