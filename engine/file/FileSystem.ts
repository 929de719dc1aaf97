/** Reads and searches the files of a location, and nothing outside of it. */
import { Context, Effect, Layer, Schema } from "effect"
import { join, relative, resolve, sep } from "node:path"
import * as Location from "../foundation/event/Location.ts"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import { makeLocationNode } from "../foundation/service/Node.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import type { Entry } from "./FileSystemMatch.ts"
import * as FileSystemSearch from "./search/FileSystemSearch.ts"

export * from "./FileSystemMatch.ts"

/** Paths are relative to the location. */
export const ReadInput = Schema.Struct({ path: Schema.String })
export type ReadInput = typeof ReadInput.Type

export const ListInput = Schema.Struct({ path: optionalOmitted(Schema.String) })
export type ListInput = typeof ListInput.Type

export interface ReadFile {
  readonly content: Uint8Array
  readonly mime: string
}

/** A file is read in one piece, and the engine stands still while it turns a larger one into an answer. */
const MAX_READ_BYTES = 20 * 1024 * 1024

export class TooLargeError extends Schema.TaggedError<TooLargeError>()("FileSystem.TooLargeError", {
  message: Schema.String,
}) {}

/** Whatever else can't be read is a defect. */
export interface Interface extends FileSystemSearch.Interface {
  readonly read: (input: ReadInput) => Effect.Effect<ReadFile, TooLargeError>
  /** What lies directly in a folder, folders first. Links are left out. */
  readonly list: (input?: ListInput) => Effect.Effect<ReadonlyArray<Entry>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/FileSystem") {}

const refuse = (message: string) => Effect.die(new Error(message))

const rank = ({ type }: Entry) => (type === "directory" ? 0 : 1)

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const files = yield* FSUtil.Service
    const search = yield* FileSystemSearch.Service
    const { directory } = yield* Location.Service
    const root = yield* Effect.orDie(files.realPath(directory))

    /** Links are followed first, so none leads out of the location. */
    const locate = Effect.fnUntraced(function* (path: string, type: "File" | "Directory") {
      const absolute = resolve(directory, path)
      if (!FSUtil.contains(directory, absolute)) return yield* refuse("Path escapes the location")
      const real = yield* files.realPath(absolute)
      if (!FSUtil.contains(root, real)) return yield* refuse("Path escapes the location")
      const found = yield* files.stat(real)
      if (found.type !== type) return yield* refuse(`Path is not a ${type.toLowerCase()}`)
      return { absolute, real, size: found.size }
    }, Effect.orDie)

    return Service.of({
      read: Effect.fn("FileSystem.read")(function* ({ path }) {
        const { real, size } = yield* locate(path, "File")
        if (size > MAX_READ_BYTES) return yield* new TooLargeError({ message: "The file is larger than 20 MB" })
        return { content: yield* Effect.orDie(files.readFile(real)), mime: FSUtil.mimeType(path) }
      }),
      list: Effect.fn("FileSystem.list")(function* ({ path = "." } = {}) {
        const { absolute, real } = yield* locate(path, "Directory")
        const found = yield* files.readDirectoryEntries(real)
        return found
          .flatMap(({ name, type }): ReadonlyArray<Entry> => {
            const within = relative(directory, join(absolute, name))
            if (type === "directory") return [{ path: within + sep, type }]
            return type === "file" ? [{ path: within, type }] : []
          })
          .toSorted((a, b) => rank(a) - rank(b) || a.path.localeCompare(b.path))
      }, Effect.orDie),
      find: search.find,
      glob: search.glob,
      grep: search.grep,
    })
  }),
)

export const node = makeLocationNode({
  service: Service,
  layer,
  deps: [FSUtil.node, Location.node, FileSystemSearch.node],
})

export const use = serviceUse(Service)
