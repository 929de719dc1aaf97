/** A command that the user runs in a session, outside any turn. */
import { Context, Effect, type Latch, Layer } from "effect"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import type { WithParts } from "../session/record/Message.ts"
import type { ShellInput } from "./PromptInput.ts"

export interface Interface {
  /** Opens `ready` when its messages are stored: from then on it can be stopped without harm. */
  readonly run: (input: ShellInput, ready: Latch.Latch) => Effect.Effect<WithParts>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/UserShell") {}

export const layer = Layer.succeed(Service, { run: () => Effect.die("The shell comes soon") })

export const node = LayerNode.make({ service: Service, layer, deps: [] })
