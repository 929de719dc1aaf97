/** The plugins that come with the engine, in load order. */
import { Effect, Layer } from "effect"
import { CodexAuthPlugin } from "../auth/CodexAuthPlugin.ts"
import { CopilotAuthPlugin } from "../auth/CopilotAuthPlugin.ts"
import { DigitalOceanAuthPlugin } from "../auth/DigitalOceanAuthPlugin.ts"
import { AzureAuthPlugin, CloudflareAIGatewayAuthPlugin, CloudflareWorkersAuthPlugin } from "../auth/keyPlugins.ts"
import { loginSettings } from "../auth/LoginSettings.ts"
import * as LoginTools from "../auth/LoginTools.ts"
import { ModalPlugin } from "../auth/ModalPlugin.ts"
import { SnowflakeCortexAuthPlugin } from "../auth/SnowflakeCortexAuthPlugin.ts"
import { XaiAuthPlugin } from "../auth/XaiAuthPlugin.ts"
import * as Auth from "../foundation/credential/Auth.ts"
import { openInBrowser } from "../foundation/login/openInBrowser.ts"
import * as Renewal from "../foundation/login/Renewal.ts"
import { makeGlobalNode } from "../foundation/service/Node.ts"
import * as InternalPlugins from "../plugin/InternalPlugins.ts"

/**
 * The service is itself a function. Settings and tools are prepared once with the layer, and the
 * function then makes the list of plugins for the flags it is called with.
 */
const layerWith = (openPage: LoginTools.LoginTools["openPage"]) =>
  Layer.effect(
    InternalPlugins.Service,
    Effect.gen(function* () {
      // Settings that can't be read become a defect, so the layer has no expected error for its
      // users to handle.
      const { openai, github, digitalocean, snowflake, xai } = yield* Effect.orDie(loginSettings)
      const tools = yield* LoginTools.make(openPage)
      // The keys matter twice: each becomes the name of its plugin, and their order is the load
      // order, with CodexAuthPlugin first and XaiAuthPlugin last. Renaming or moving a line
      // changes what callers get.
      const pluginsWith = (hasWebSockets: boolean) => ({
        CodexAuthPlugin: CodexAuthPlugin(tools, openai, hasWebSockets),
        CopilotAuthPlugin: CopilotAuthPlugin(tools, github),
        ModalPlugin: ModalPlugin(tools),
        CloudflareWorkersAuthPlugin,
        CloudflareAIGatewayAuthPlugin,
        AzureAuthPlugin,
        DigitalOceanAuthPlugin: DigitalOceanAuthPlugin(tools, digitalocean),
        SnowflakeCortexAuthPlugin: SnowflakeCortexAuthPlugin(tools, snowflake),
        XaiAuthPlugin: XaiAuthPlugin(tools, xai),
      })
      // Each call makes the login plugins anew, but with the same tools. The flag only affects
      // CodexAuthPlugin.
      return ({ experimentalWebSockets: asked }) =>
        Object.entries(pluginsWith(InternalPlugins.experimentalWebSocketsEnabled(asked))).map(([name, server]) => ({
          name,
          server,
        }))
    }),
  )

/** With another way to show a page, such as a test's. */
export const internalPluginsWith = (openPage: LoginTools.LoginTools["openPage"]) =>
  makeGlobalNode({ service: InternalPlugins.Service, layer: layerWith(openPage), deps: [Auth.node, Renewal.node] })

/**
 * Made once, at import. Another call of internalPluginsWith gives a separate node.
 */
export const internalPlugins = internalPluginsWith(openInBrowser)
