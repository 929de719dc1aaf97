/** Makes pictures small enough for models. */
import { Context, Effect, Layer, Schema } from "effect"
import * as LayerNode from "../foundation/service/LayerNode.ts"

/** This engine can't change pictures, so they go to the model as they are. */
export class ResizerUnavailable extends Schema.TaggedError<ResizerUnavailable>()("ImageResizerUnavailableError", {}) {}

/** A file with a data URL. */
export interface Picture {
  readonly mime: string
  readonly url: string
}

export interface Interface {
  /** Fails with anything else if the picture is damaged or can't be made small enough. */
  readonly normalize: <P extends Picture>(
    picture: P,
  ) => Effect.Effect<P, ResizerUnavailable | { readonly message: string }>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Image") {}

export const layer = Layer.succeed(Service, { normalize: () => new ResizerUnavailable() })

export const node = LayerNode.make({ service: Service, layer, deps: [] })
