/** What a plugin of the newer generation can do: everything that it registers is gone with its scope. */
import type { Effect, Scope } from "effect"
import type * as SkillV2 from "../../file/skill/SkillV2.ts"
import type { ProviderHost } from "../../provider/next/plugins/ProviderPlugin.ts"
import type * as AgentV2 from "./AgentV2.ts"
import type * as CommandV2 from "./CommandV2.ts"
import type * as Reference from "./Reference.ts"

export interface PluginHost extends ProviderHost {
  /** What the configuration starts the plugin with. */
  readonly options: Readonly<Record<string, unknown>>
  readonly agent: Pick<AgentV2.Interface, "transform" | "reload">
  readonly command: Pick<CommandV2.Interface, "transform" | "reload">
  readonly reference: Pick<Reference.Interface, "transform" | "reload">
  readonly skill: Pick<SkillV2.Interface, "transform" | "reload">
  /** Other plugins of the location. */
  readonly plugin: {
    readonly add: (plugin: Plugin) => Effect.Effect<void, unknown>
    readonly remove: (id: string) => Effect.Effect<void>
  }
}

export interface Plugin<R = never> {
  readonly id: string
  readonly effect: (host: PluginHost) => Effect.Effect<unknown, unknown, R | Scope.Scope>
}

export const define = <R = never>(plugin: Plugin<R>): Plugin<R> => plugin
