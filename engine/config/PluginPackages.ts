/** What the configuration needs to know of packages and plugins. */
import { Context, Effect, Layer } from "effect"
import { makeGlobalNode } from "../foundation/Node.ts"
import * as Npm from "../plugin/packages/Npm.ts"
import { isPathPluginSpec, parsePluginSpecifier } from "../plugin/packages/PluginSpecifier.ts"
import { resolvePathPluginTarget } from "../plugin/packages/PluginTarget.ts"

/** How the names of plugins are read. */
export interface Specifiers {
  /** True for a path or a `file://` address, false for a package. */
  readonly isPathPluginSpec: (spec: string) => boolean
  /** Turns the address of a plugin's directory into that of its package or index file. */
  readonly resolvePathPluginTarget: (address: string) => Promise<string>
  /** `pkg` is the package's name without its version. */
  readonly parsePluginSpecifier: (spec: string) => { readonly pkg: string }
}

export interface Interface extends Specifiers {
  /** Installs what the directory's own manifest declares, and these packages. */
  readonly install: (
    directory: string,
    input: { readonly add: ReadonlyArray<{ readonly name: string; readonly version?: string }> },
  ) => Effect.Effect<void, Error>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/PluginPackages") {}

export const layer = Layer.effect(
  Service,
  Effect.map(Npm.Service, ({ install }) => ({
    isPathPluginSpec,
    resolvePathPluginTarget,
    parsePluginSpecifier,
    install,
  })),
)

export const node = makeGlobalNode({ service: Service, layer, deps: [Npm.node] })
