/** Files and directories as agents see them: a small text whole, a large one by pages, a picture with its bytes. */
import { basename, join, sep } from "node:path"
import { pathToFileURL } from "node:url"
import { Context, Effect, Layer, Schema, Stream } from "effect"
import type { PlatformError } from "effect/PlatformError"
import { FileContent } from "../../file/FileContent.ts"
import { Entry } from "../../file/FileSystemMatch.ts"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { decodePieces, decodeText } from "../../foundation/filesystem/decodeText.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { collectBytes } from "../../foundation/process/collectBytes.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import { PositiveInt } from "../../foundation/wholeNumbers.ts"
import { isPdfAttachment, sniffAttachmentMime } from "../../session/MessageV2.ts"
import { isBinaryFile } from "../read/isBinaryFile.ts"
import { LineWindow, MAX_BYTES } from "../read/LineWindow.ts"
import { SUPPORTED_IMAGE_MIMES } from "../ReadTool.ts"
import { BinaryFileError, StrictText } from "./StrictText.ts"

export { BinaryFileError } from "./StrictText.ts"

export const MAX_READ_LINES = 2000
export const MAX_READ_BYTES = MAX_BYTES
export const MAX_MEDIA_INGEST_BYTES = 20 * 1024 * 1024

const sampleBytes = 64 * 1024

export class MediaIngestLimitError extends Schema.TaggedError<MediaIngestLimitError>()(
  "ReadTool.MediaIngestLimitError",
  { resource: Schema.String, maximumBytes: Schema.Finite },
) {
  override get message() {
    return `Media exceeds ${this.maximumBytes} byte ingestion limit: ${this.resource}`
  }
}

export class OffsetOutOfRangeError extends Schema.TaggedError<OffsetOutOfRangeError>()(
  "ReadTool.OffsetOutOfRangeError",
  { offset: Schema.Finite },
) {
  override get message() {
    return `Offset ${this.offset} is out of range`
  }
}

export class PathKindError extends Schema.TaggedError<PathKindError>()("ReadTool.PathKindError", {
  resource: Schema.String,
  expected: Schema.Literals(["a file", "a file or directory"]),
}) {
  override get message() {
    return `Path is not ${this.expected}: ${this.resource}`
  }
}

export const PageInput = Schema.Struct({
  offset: Schema.optional(PositiveInt).annotate({
    description: "The 1-based directory entry or text line to start reading from",
  }),
  limit: Schema.optional(PositiveInt.check(Schema.isLessThanOrEqualTo(MAX_READ_LINES))).annotate({
    description: `The maximum number of directory entries or text lines to read (at most ${MAX_READ_LINES})`,
  }),
})
export type PageInput = typeof PageInput.Type

const continued = { truncated: Schema.Boolean, next: optionalOmitted(PositiveInt) }

export const TextPage = Schema.Struct({
  type: Schema.Literal("text-page"),
  content: Schema.String,
  mime: Schema.String,
  offset: PositiveInt,
  ...continued,
}).annotate({ identifier: "ReadTool.TextPage" })
export type TextPage = typeof TextPage.Type

export const ListPage = Schema.Struct({ entries: Schema.Array(Entry), ...continued }).annotate({
  identifier: "ReadTool.ListPage",
})
export type ListPage = typeof ListPage.Type

type ReadError = BinaryFileError | MediaIngestLimitError | OffsetOutOfRangeError | PathKindError | PlatformError

export interface Interface {
  readonly inspect: (path: string) => Effect.Effect<"file" | "directory", PathKindError | PlatformError>
  /** The resource is the name under which errors speak of the file. */
  readonly read: (path: string, resource: string, page: PageInput) => Effect.Effect<FileContent | TextPage, ReadError>
  /** Directories first. What leads out of the directory is left out. */
  readonly list: (path: string, page: PageInput) => Effect.Effect<ListPage, PlatformError | FSUtil.FileSystemError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/ReadToolFileSystem") {}

/** Models get all of this as JSON, and no more than the budget of an answer: longer ones lose their middle. */
const jsonBudget = { bytes: MAX_READ_BYTES - 1024, sizeOf: (text: string) => Buffer.byteLength(JSON.stringify(text)) }

const rank = ({ type }: Entry) => (type === "directory" ? 0 : 1)

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const files = yield* FSUtil.Service

    const readUpTo = (path: string, bytesToRead: number) =>
      Effect.map(collectBytes(files.stream(path, { bytesToRead })), ({ bytes }) => bytes)

    const readPage = Effect.fnUntraced(function* (
      path: string,
      resource: string,
      { offset = 1, limit = MAX_READ_LINES }: PageInput,
    ) {
      const window = new LineWindow(limit, offset, jsonBudget)
      const text = new StrictText(resource, window)
      yield* files.stream(path).pipe(
        decodePieces,
        Stream.runForEachWhile((piece) => text.add(piece)),
      )
      yield* text.end
      const { hasMore: truncated } = text
      const { lines } = window.end()
      if (lines.length === 0 && offset !== 1) return yield* new OffsetOutOfRangeError({ offset })
      const next = truncated ? { next: offset + lines.length } : {}
      const [type, content, mime] = ["text-page" as const, lines.join("\n"), FSUtil.mimeType(path)]
      return { type, content, mime, offset, truncated, ...next }
    })

    const readImage = Effect.fnUntraced(function* (path: string, resource: string) {
      const maximumBytes = MAX_MEDIA_INGEST_BYTES
      const bytes = yield* readUpTo(path, maximumBytes + 1)
      if (bytes.length > maximumBytes) return yield* new MediaIngestLimitError({ resource, maximumBytes })
      return bytes.toString("base64")
    })

    const entryOf = Effect.fnUntraced(function* (directory: string, name: string) {
      const place = yield* files.realPath(join(directory, name))
      if (!FSUtil.contains(directory, place)) return []
      const { type } = yield* files.stat(place)
      if (type === "Directory") return [{ path: name + sep, type: "directory" as const }]
      return type === "File" ? [{ path: name, type: "file" as const }] : []
    })

    return Service.of({
      inspect: Effect.fn("ReadTool.inspect")(function* (path) {
        const { type } = yield* files.stat(path)
        if (type === "Directory") return "directory"
        if (type === "File") return "file"
        return yield* new PathKindError({ resource: path, expected: "a file or directory" })
      }),

      read: Effect.fn("ReadTool.read")(function* (path, resource, page) {
        const place = yield* files.realPath(path)
        // To open a pipe would wait for whoever writes to it.
        if ((yield* files.stat(place)).type !== "File")
          return yield* new PathKindError({ resource, expected: "a file" })
        const sample = yield* readUpTo(place, sampleBytes)
        const file = { uri: pathToFileURL(place).href, name: basename(place) }
        const mime = sniffAttachmentMime(sample, "")
        if (SUPPORTED_IMAGE_MIMES.has(mime))
          return { ...file, content: yield* readImage(place, resource), encoding: "base64" as const, mime }
        if (isPdfAttachment(mime) || isBinaryFile(place, new Uint8Array()))
          return yield* new BinaryFileError({ resource })

        const isWhole = sample.length <= MAX_READ_BYTES && page.offset === undefined && page.limit === undefined
        if (!isWhole) return yield* readPage(place, resource, page)
        if (isBinaryFile(place, sample)) return yield* new BinaryFileError({ resource })
        const content = decodeText(sample)
        if (jsonBudget.sizeOf(content) > jsonBudget.bytes) return yield* readPage(place, resource, page)
        return { ...file, content, encoding: "utf8" as const, mime: FSUtil.mimeType(place) }
      }),

      list: Effect.fn("ReadTool.list")(function* (path, { offset = 1, limit = MAX_READ_LINES }) {
        const directory = yield* files.realPath(path)
        const found = yield* Effect.forEach(
          yield* files.readDirectoryEntries(directory),
          ({ name }) => Effect.orElseSucceed(entryOf(directory, name), () => []),
          { concurrency: 16 },
        )
        const all = found.flat().toSorted((a, b) => rank(a) - rank(b) || a.path.localeCompare(b.path))
        const end = offset - 1 + limit
        const truncated = end < all.length
        return { entries: all.slice(offset - 1, end), truncated, ...(truncated && { next: end + 1 }) }
      }),
    })
  }),
)

export const node = makeLocationNode({ service: Service, layer, deps: [FSUtil.node] })

export const use = serviceUse(Service)
