/** Pictures and documents as Bedrock takes them. */
import { Effect, Schema } from "effect"
import type { MediaPart } from "../Content.ts"
import * as Shared from "../ProviderShared.ts"

export const LABEL = "Bedrock Converse"

const images = {
  "image/png": "png",
  "image/jpeg": "jpeg",
  "image/jpg": "jpeg",
  "image/gif": "gif",
  "image/webp": "webp",
} as const

const documents = {
  "application/pdf": "pdf",
  "text/csv": "csv",
  "application/msword": "doc",
  "application/vnd.openxmlformats-officedocument.wordprocessingml.document": "docx",
  "application/vnd.ms-excel": "xls",
  "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet": "xlsx",
  "text/html": "html",
  "text/plain": "txt",
  "text/markdown": "md",
} as const

const source = Schema.Struct({ bytes: Schema.String })

export const Image = Schema.Struct({
  image: Schema.Struct({ format: Schema.Literals(["png", "jpeg", "gif", "webp"]), source }),
})
export const Document = Schema.Struct({
  document: Schema.Struct({ format: Schema.Literals(Object.values(documents)), name: Schema.String, source }),
})

const isIn = <Table extends object>(table: Table, mime: string): mime is keyof Table & string =>
  Object.hasOwn(table, mime)

/** The provider takes only some letters and signs, and refuses the whole request for the dot of "report.pdf". */
const nameOf = (filename = "") => {
  const stem = filename.replace(/\.\w+$/, "")
  const allowed = stem.replace(/[^\w\s()[\]-]|_/g, " ").replace(/\s+/g, " ")
  return allowed.trim().slice(0, 200) || "document"
}

export const lower = Effect.fn("BedrockMedia.lower")(function* (part: MediaPart) {
  const mime = part.mediaType.toLowerCase()
  if (isIn(images, mime)) {
    const { base64 } = yield* Shared.validateMedia(LABEL, part, Object.keys(images))
    return Image.make({ image: { format: images[mime], source: { bytes: base64 } } })
  }
  if (mime.startsWith("image/")) {
    return yield* Shared.invalidRequest(`${LABEL} does not support image media type ${part.mediaType}`)
  }
  if (!isIn(documents, mime)) {
    return yield* Shared.invalidRequest(`${LABEL} does not support media type ${part.mediaType}`)
  }
  const { base64 } = yield* Shared.validateMedia(LABEL, part, Object.keys(documents))
  const name = nameOf(part.filename)
  return Document.make({ document: { format: documents[mime], name, source: { bytes: base64 } } })
})
