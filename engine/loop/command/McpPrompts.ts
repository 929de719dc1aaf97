/** The prompts that servers lend the engine, as far as commands use them. Without any server, there are none. */
import { Context, Effect, Layer } from "effect"
import * as LayerNode from "../../foundation/service/LayerNode.ts"

export interface Prompt {
  /** The name of the server. */
  readonly client: string
  readonly name: string
  readonly description?: string | undefined
  readonly arguments?: ReadonlyArray<{ readonly name: string }> | undefined
}

export interface PromptResult {
  readonly messages: ReadonlyArray<{ readonly content: { readonly type: string; readonly text?: unknown } }>
}

export interface Interface {
  /** By a key that names the server and the prompt. */
  readonly prompts: () => Effect.Effect<Readonly<Record<string, Prompt>>>
  /** Nothing if the server can't be asked. */
  readonly getPrompt: (
    server: string,
    name: string,
    args: Readonly<Record<string, string>>,
  ) => Effect.Effect<PromptResult | undefined>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/McpPrompts") {}

export const layer = Layer.succeed(Service, { prompts: () => Effect.succeed({}), getPrompt: () => Effect.undefined })

export const node = LayerNode.make({ service: Service, layer, deps: [] })
