/** Pictures, sound and films as providers take them: of known types, within limits, in faultless base64. */
import { Effect } from "effect"
import type { MediaPart } from "./Content.ts"
import { invalidRequest } from "./protocolErrors.ts"
import type { ToolContent } from "./ToolOutput.ts"

export const IMAGE_MIMES = ["image/png", "image/jpeg", "image/gif", "image/webp"] as const
export const VIDEO_MIMES = ["video/mp4", "video/webm", "video/quicktime"] as const
export const AUDIO_MIMES = ["audio/wav", "audio/mp3", "audio/aiff", "audio/aac", "audio/ogg", "audio/flac"] as const
export const MEDIA_MIMES = [...IMAGE_MIMES, ...VIDEO_MIMES, ...AUDIO_MIMES] as const

export const MAX_MEDIA_ENCODED_BYTES = 28 * 1024 * 1024
export const MAX_MEDIA_DECODED_BYTES = 20 * 1024 * 1024

export interface Media {
  readonly mime: string
  readonly base64: string
  readonly dataUrl: string
  readonly bytes: Uint8Array
}

const encode = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64")

/** One pattern for a whole text would run out of stack long before the limits. */
const hasBase64Letters = (text: string) => !/[^A-Za-z0-9+/]/.test(text.replace(/={1,2}$/, ""))

const readDataUrl = Effect.fnUntraced(function* (route: string, mediaType: string, url: string) {
  const [head, type] = /^data:([^;,]+);base64,/.exec(url) ?? []
  const base64 = url.slice(head?.length)
  if (!type || !hasBase64Letters(base64)) {
    return yield* invalidRequest(`${route} media data URL must contain valid base64`)
  }
  if (type.toLowerCase() !== mediaType.toLowerCase()) {
    return yield* invalidRequest(`${route} media type ${mediaType} does not match data URL type ${type}`)
  }
  return base64
})

const base64Of = Effect.fnUntraced(function* (route: string, { mediaType, data }: MediaPart) {
  if (typeof data === "string") return data.startsWith("data:") ? yield* readDataUrl(route, mediaType, data) : data
  return data.length > MAX_MEDIA_DECODED_BYTES
    ? yield* tooLarge(route, MAX_MEDIA_DECODED_BYTES, "decoded")
    : encode(data)
})

const tooLarge = (route: string, limit: number, state: "encoded" | "decoded") =>
  invalidRequest(`${route} media exceeds the ${limit} byte ${state} limit`)

export const validateMedia = Effect.fn("ProviderShared.validateMedia")(function* (
  route: string,
  part: MediaPart,
  supported: ReadonlyArray<string>,
) {
  const mime = part.mediaType.toLowerCase()
  if (!supported.includes(mime)) {
    return yield* invalidRequest(`${route} does not support media type ${part.mediaType}`)
  }
  const base64 = yield* base64Of(route, part)
  if (Buffer.byteLength(base64) > MAX_MEDIA_ENCODED_BYTES) {
    return yield* tooLarge(route, MAX_MEDIA_ENCODED_BYTES, "encoded")
  }
  if (base64 === "" || base64.length % 4 > 0 || !hasBase64Letters(base64)) {
    return yield* invalidRequest(`${route} media must contain valid base64`)
  }
  const bytes = Buffer.from(base64, "base64")
  if (bytes.length > MAX_MEDIA_DECODED_BYTES) return yield* tooLarge(route, MAX_MEDIA_DECODED_BYTES, "decoded")
  if (encode(bytes) !== base64) return yield* invalidRequest(`${route} media must contain canonical base64`)
  return { mime, base64, dataUrl: `data:${mime};base64,${base64}`, bytes } satisfies Media
})

export const validateToolFile = (
  route: string,
  { mime, uri, name }: Extract<ToolContent, { readonly type: "file" }>,
  supported: ReadonlyArray<string>,
) => validateMedia(route, { type: "media", mediaType: mime, data: uri, filename: name }, supported)
