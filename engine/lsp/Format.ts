/** The formatters of a directory. This engine knows none yet, so files stay as they were written. */
import { Context, Effect, Layer } from "effect"
import * as LayerNode from "../foundation/service/LayerNode.ts"

export interface Interface {
  /** Formats the file in place. Tells whether there was anything to do it with; what goes wrong is only logged. */
  readonly file: (path: string) => Effect.Effect<boolean>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Format") {}

export const layer = Layer.succeed(Service, { file: () => Effect.succeed(false) })

export const node = LayerNode.make({ service: Service, layer, deps: [] })
