/** Makes the pictures of a conversation small enough for models. */
import { Context, Effect, Layer, Schema } from "effect"
import * as Config from "../../config/Config.ts"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import { fitImage, loadImageLibrary } from "./fitImage.ts"
import { limitsOf } from "./ImageLimits.ts"

/** This engine can't change pictures, so they go to the model as they are. */
export class ResizerUnavailableError extends Schema.TaggedError<ResizerUnavailableError>()(
  "ImageResizerUnavailableError",
  {},
) {
  override get message() {
    return "Image resizer is unavailable"
  }
}

export class InvalidDataUrlError extends Schema.TaggedError<InvalidDataUrlError>()("ImageInvalidDataUrlError", {
  url: Schema.String,
}) {
  override get message() {
    return "Image URL must be a base64 data URL"
  }
}

export class DecodeError extends Schema.TaggedError<DecodeError>()("ImageDecodeError", {}) {
  override get message() {
    return "Image could not be decoded"
  }
}

export class SizeError extends Schema.TaggedError<SizeError>()("ImageSizeError", {
  bytes: Schema.Finite,
  max: Schema.Finite,
  width: Schema.Finite,
  height: Schema.Finite,
  max_width: Schema.Finite,
  max_height: Schema.Finite,
}) {
  override get message() {
    const { width, height, bytes, max_width, max_height, max } = this
    const wanted = `${max_width}x${max_height}/${max} bytes`
    return `Image ${width}x${height} with base64 size ${bytes} exceeds configured limits and could not be resized below ${wanted}`
  }
}

/** A file with a data URL. */
export interface Picture {
  readonly mime: string
  readonly url: string
}

export interface Interface {
  /** Gives the picture itself if it is small enough; else one with another URL and, perhaps, another type. */
  readonly normalize: <P extends Picture>(
    picture: P,
  ) => Effect.Effect<P, ResizerUnavailableError | InvalidDataUrlError | DecodeError | SizeError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Image") {}

const marker = ";base64,"

const base64Of = ({ url }: Picture) => {
  const start = url.indexOf(marker)
  return url.startsWith("data:") && start >= 0
    ? Effect.succeed(url.slice(start + marker.length))
    : Effect.fail(new InvalidDataUrlError({ url }))
}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const config = yield* Config.Service
    const library = yield* loadImageLibrary.pipe(
      Effect.tapError((error) => Effect.logWarning("failed to load image library", { error: errorMessage(error) })),
      Effect.mapError(() => new ResizerUnavailableError()),
      Effect.cached,
    )

    const normalize: Interface["normalize"] = Effect.fn("Image.normalize")(function* (picture) {
      const limits = limitsOf((yield* config.get()).attachment?.image)
      const base64 = yield* base64Of(picture)
      const fitted = yield* fitImage(yield* library, base64, limits).pipe(
        Effect.catchTags({
          Undecodable: ({ cause }) =>
            Effect.andThen(
              Effect.logWarning("failed to decode image", { error: errorMessage(cause) }),
              new DecodeError(),
            ),
          Oversized: ({ width, height, bytes }) => {
            const { maxWidth: max_width, maxHeight: max_height, maxBase64Bytes: max } = limits
            return Effect.fail(new SizeError({ bytes, max, width, height, max_width, max_height }))
          },
        }),
      )
      if (!fitted) return picture
      const { mime, original } = fitted
      yield* Effect.logInfo("using resized image", {
        from_mime: picture.mime,
        to_mime: mime,
        from: `${original.width}x${original.height}`,
        to: `${fitted.width}x${fitted.height}`,
      })
      return { ...picture, mime, url: `data:${mime}${marker}${fitted.base64}` }
    })
    return Service.of({ normalize })
  }),
)

export const node = LayerNode.make({ service: Service, layer, deps: [Config.node] })
