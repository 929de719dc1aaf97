/** Makes pictures that were read from a location's files small enough for models. */
import { Context, Effect, Layer, Schema } from "effect"
import * as ConfigV2 from "../../config/next/ConfigV2.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import type { FileContent } from "../FileContent.ts"
import { fitImage, loadImageLibrary } from "./fitImage.ts"
import { limitsOf } from "./ImageLimits.ts"

/** This engine can't change pictures: send them as they are. */
export class ResizerUnavailableError extends Schema.TaggedError<ResizerUnavailableError>()(
  "Image.ResizerUnavailableError",
  {},
) {}

export class DecodeError extends Schema.TaggedError<DecodeError>()("Image.DecodeError", { resource: Schema.String }) {
  override get message() {
    return `Image could not be decoded: ${this.resource}`
  }
}

export class SizeError extends Schema.TaggedError<SizeError>()("Image.SizeError", {
  resource: Schema.String,
  width: Schema.Finite,
  height: Schema.Finite,
  bytes: Schema.Finite,
  maxWidth: Schema.Finite,
  maxHeight: Schema.Finite,
  maxBytes: Schema.Finite,
}) {
  override get message() {
    const { resource, width, height, bytes, maxWidth, maxHeight, maxBytes } = this
    const limits = `${maxWidth}x${maxHeight}/${maxBytes} bytes`
    return `Image ${resource} is ${width}x${height} with base64 size ${bytes}, exceeding configured limits ${limits}`
  }
}

export interface Interface {
  /** The resource is the name under which errors speak of the picture. */
  readonly normalize: (
    resource: string,
    content: FileContent,
  ) => Effect.Effect<FileContent, ResizerUnavailableError | DecodeError | SizeError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Image") {}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const config = yield* ConfigV2.Service
    const library = yield* Effect.cached(Effect.mapError(loadImageLibrary, () => new ResizerUnavailableError()))
    return Service.of({
      normalize: Effect.fn("Image.normalize")(function* (resource, content) {
        const settings = (yield* config.entries()).map(({ info }) => info?.attachments?.image)
        const limits = limitsOf(Object.assign({}, ...settings))
        const fitted = yield* fitImage(yield* library, content.content, limits).pipe(
          Effect.catchTags({
            Undecodable: () => Effect.fail(new DecodeError({ resource })),
            Oversized: ({ width, height, bytes }) => {
              const { maxWidth, maxHeight, maxBase64Bytes: maxBytes } = limits
              return Effect.fail(new SizeError({ resource, width, height, bytes, maxWidth, maxHeight, maxBytes }))
            },
          }),
        )
        if (!fitted) return content
        return { ...content, content: fitted.base64, encoding: "base64" as const, mime: fitted.mime }
      }),
    })
  }),
)

export const node = makeLocationNode({ service: Service, layer, deps: [ConfigV2.node] })
