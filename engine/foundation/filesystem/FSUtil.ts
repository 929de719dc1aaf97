/** Files as the engine uses them: the host's file system, and the questions that every part of the engine asks of it. */
import { Context, Effect, FileSystem, Layer, Schedule, Schema } from "effect"
import { dirname, join, resolve as absolute } from "node:path"
import { asText } from "../error/errorFormat.ts"
import * as Glob from "./Glob.ts"
import { filesystem } from "../service/LayerNodePlatform.ts"
import { makeGlobalNode } from "../service/Node.ts"
import { ancestors, windowsPath } from "./paths.ts"
import { serviceUse } from "../service/serviceUse.ts"
import type { PlatformError, SystemErrorTag } from "effect/PlatformError"

export { contains, mimeType, normalizePath, normalizePathPattern, overlaps, resolve, windowsPath } from "./paths.ts"

/** An operation that has no platform error of its own went wrong, such as parsing a file. */
export class FileSystemError extends Schema.TaggedError<FileSystemError>()("FileSystemError", {
  method: Schema.String,
  cause: Schema.optionalKey(Schema.Defect()),
}) {
  override get message() {
    const detail = this.cause instanceof Error ? this.cause.message : this.cause === undefined ? "" : asText(this.cause)
    return `Filesystem operation failed: ${this.method}${detail && `: ${detail}`}`
  }
}

export interface DirectoryEntry {
  readonly name: string
  /** A symbolic link to a directory is a "symlink". */
  readonly type: "directory" | "symlink" | "file" | "other"
}

/** Every operation of the platform's file system, and these. */
export interface Interface extends Omit<FileSystem.FileSystem, "glob" | "readDirectoryEntries"> {
  /** False also when the test itself fails. */
  readonly existsSafe: (path: string) => Effect.Effect<boolean>
  /** Nothing when the file is missing or forbidden. */
  readonly readFileStringSafe: (path: string) => Effect.Effect<string | undefined, PlatformError>
  readonly isDir: (path: string) => Effect.Effect<boolean>
  readonly isFile: (path: string) => Effect.Effect<boolean>
  readonly readDirectoryEntries: (path: string) => Effect.Effect<ReadonlyArray<DirectoryEntry>, FileSystemError>
  /** Absolute and without symbolic links; absolute only when nothing is there. */
  readonly resolve: (path: string) => Effect.Effect<string>
  readonly readJson: (path: string) => Effect.Effect<unknown, PlatformError | FileSystemError>
  readonly writeJson: (path: string, value: unknown, mode?: number) => Effect.Effect<void, PlatformError>
  /** Creates the directory with its parents, unless it is there. */
  readonly ensureDir: (path: string) => Effect.Effect<void, PlatformError>
  /** Writes the file and, where they are missing, its parent directories. */
  readonly writeWithDirs: (
    path: string,
    content: string | Uint8Array,
    mode?: number,
  ) => Effect.Effect<void, PlatformError>
  readonly glob: (pattern: string, options?: Glob.Options) => Effect.Effect<ReadonlyArray<string>, FileSystemError>
  /** The files of that name in `start` and the directories above it, the nearest first. */
  readonly findUp: (name: string, start: string, stop?: string) => Effect.Effect<ReadonlyArray<string>, PlatformError>
  /** The same for several names, in their order within one directory. */
  readonly up: (options: {
    readonly targets: ReadonlyArray<string>
    readonly start: string
    readonly stop?: string
  }) => Effect.Effect<ReadonlyArray<string>, PlatformError>
  /** The files that match in `start` and the directories above it; a directory that can't be searched holds none. */
  readonly globUp: (pattern: string, start: string, stop?: string) => Effect.Effect<ReadonlyArray<string>>
  readonly globMatch: (pattern: string, path: string) => boolean
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/FileSystem") {}

const entryTypes: Partial<Record<FileSystem.File.Type, DirectoryEntry["type"]>> = {
  Directory: "directory",
  SymbolicLink: "symlink",
  File: "file",
}

const failedBecause = (tag: SystemErrorTag) => (error: PlatformError) => error.reason._tag === tag

const held: ReadonlyArray<string> = ["Busy", "PermissionDenied"]

/**
 * On Windows a virus scanner or an indexer may hold a file for a moment, most likely one that has just been written. Who
 * holds it for longer than half a second makes the change fail.
 */
const onceReleased = <A>(change: Effect.Effect<A, PlatformError>) =>
  Effect.retry(change, {
    while: ({ reason }) => process.platform === "win32" && held.includes(reason._tag),
    schedule: Schedule.exponential("5 millis"),
    times: 7,
  })

const wrapFailure = (method: string) => (cause: unknown) => new FileSystemError({ method, cause })

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const fs = yield* FileSystem.FileSystem

    const hasType = (type: FileSystem.File.Type) => (path: string) =>
      fs.stat(path).pipe(
        Effect.map((status) => status.type === type),
        Effect.orElseSucceed(() => false),
      )
    const isDir = Effect.fn("FileSystem.isDir")(hasType("Directory"))

    // Node's own way never ends where nothing can be made, as in "/proc", and holds one of its few threads for ever.
    const ensureDir: Interface["ensureDir"] = Effect.fn("FileSystem.ensureDir")((path: string) =>
      fs.makeDirectory(path).pipe(
        Effect.catchIf(failedBecause("NotFound"), (error) =>
          dirname(path) === path
            ? Effect.fail(error)
            : Effect.andThen(ensureDir(dirname(path)), fs.makeDirectory(path)),
        ),
        Effect.catchIf(failedBecause("AlreadyExists"), (error) =>
          Effect.flatMap(isDir(path), (exists) => (exists ? Effect.void : Effect.fail(error))),
        ),
      ),
    )

    /** A new file is never readable for others, not even before its mode is set. */
    const write = (path: string, content: string | Uint8Array, mode?: number) =>
      (typeof content === "string"
        ? fs.writeFileString(path, content, { mode })
        : fs.writeFile(path, content, { mode })
      ).pipe(Effect.andThen(mode === undefined ? Effect.void : fs.chmod(path, mode)))

    const up = Effect.fn("FileSystem.up")(
      ({ targets, start, stop }: { targets: ReadonlyArray<string>; start: string; stop?: string }) =>
        Effect.filter(
          [...ancestors(start, stop)].flatMap((directory) => targets.map((target) => join(directory, target))),
          fs.exists,
        ),
    )

    const glob = Effect.fn("FileSystem.glob")((pattern: string, options?: Glob.Options) =>
      Effect.tryPromise({ try: () => Glob.scan(pattern, options), catch: wrapFailure("glob") }),
    )

    return Service.of({
      ...fs,
      rename: (from, to) => onceReleased(fs.rename(from, to)),
      existsSafe: Effect.fn("FileSystem.existsSafe")((path) => Effect.orElseSucceed(fs.exists(path), () => false)),
      readFileStringSafe: Effect.fn("FileSystem.readFileStringSafe")((path) =>
        fs.readFileString(path).pipe(
          Effect.catchIf(failedBecause("NotFound"), () => Effect.undefined),
          Effect.catchIf(failedBecause("PermissionDenied"), () => Effect.undefined),
        ),
      ),
      isDir,
      isFile: Effect.fn("FileSystem.isFile")(hasType("File")),
      readDirectoryEntries: Effect.fn("FileSystem.readDirectoryEntries")((path) =>
        fs.readDirectoryEntries(path).pipe(
          Effect.map((entries) => entries.map(({ name, type }) => ({ name, type: entryTypes[type] ?? "other" }))),
          Effect.mapError(wrapFailure("readDirectoryEntries")),
        ),
      ),
      resolve: Effect.fn("FileSystem.resolve")((path) => {
        const written = absolute(windowsPath(path))
        return fs.realPath(written).pipe(
          Effect.catchIf(failedBecause("NotFound"), () => Effect.succeed(written)),
          Effect.orDie,
        )
      }),
      readJson: Effect.fn("FileSystem.readJson")(function* (path) {
        const text = yield* fs.readFileString(path)
        return yield* Effect.try({ try: (): unknown => JSON.parse(text), catch: wrapFailure("readJson") })
      }),
      writeJson: Effect.fn("FileSystem.writeJson")((path, value, mode) =>
        write(path, JSON.stringify(value, null, 2), mode),
      ),
      ensureDir,
      writeWithDirs: Effect.fn("FileSystem.writeWithDirs")((path, content, mode) =>
        write(path, content, mode).pipe(
          Effect.catchIf(failedBecause("NotFound"), () =>
            Effect.andThen(ensureDir(dirname(path)), write(path, content, mode)),
          ),
        ),
      ),
      glob,
      findUp: Effect.fn("FileSystem.findUp")((name, start, stop) =>
        up({ targets: [name], start, ...(stop !== undefined && { stop }) }),
      ),
      up,
      globUp: Effect.fn("FileSystem.globUp")((pattern, start, stop) =>
        Effect.forEach(ancestors(start, stop), (cwd) =>
          Effect.orElseSucceed(glob(pattern, { cwd, absolute: true, include: "file", dot: true }), () => []),
        ).pipe(Effect.map((found) => found.flat())),
      ),
      globMatch: Glob.match,
    })
  }),
)

export const node = makeGlobalNode({ service: Service, layer, deps: [filesystem] })

export const use = serviceUse(Service)
