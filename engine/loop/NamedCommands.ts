/** Prompts with a name, which a user runs with arguments. */
import { Context, Effect, Layer } from "effect"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import type { WithParts } from "../session/record/Message.ts"
import type { CommandInput, PromptInput } from "./PromptInput.ts"

export interface Interface {
  /** Prompts the session with what the command says. */
  readonly run: (
    input: CommandInput,
    prompt: (input: PromptInput) => Effect.Effect<WithParts>,
  ) => Effect.Effect<WithParts>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/NamedCommands") {}

export const layer = Layer.succeed(Service, { run: () => Effect.die("Commands come soon") })

export const node = LayerNode.make({ service: Service, layer, deps: [] })
