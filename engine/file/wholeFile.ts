/**
 * Changes after which a file is whole, also when the engine is killed: the content is written beside it first, and moved to its
 * place. The path must lead through no links.
 */
import { Effect, Option } from "effect"
import { PlatformError, systemError } from "effect/PlatformError"
import { randomUUID } from "node:crypto"
import { basename, dirname, join } from "node:path"
import type * as FSUtil from "../foundation/filesystem/FSUtil.ts"

/** Another name in the same folder. Watchers pass over it. */
const beside = (path: string, ending: ".swp" | ".swo") => join(dirname(path), `.tessaret-${randomUUID()}${ending}`)

export const draftBeside = (path: string): string => beside(path, ".swp")

/** For a file that goes, and may have to come back. Nobody clears it away: its content may be nowhere else. */
export const asideOf = (path: string): string => beside(path, ".swo")

/** Whether only a killed engine can have left this file. */
export const isDraft = (path: string): boolean => /^\.tessaret-[0-9a-f-]{36}\.swp$/.test(basename(path))

/** Whoever hears of a failure knows the file, and not its draft. The code tells of a full disk. */
const naming =
  (path: string) =>
  ({ reason }: PlatformError): PlatformError => {
    if (reason._tag === "BadArgument") return new PlatformError(reason)
    const { code } = Object(reason.cause) as NodeJS.ErrnoException
    return systemError({ ...reason, pathOrDescriptor: path, description: code })
  }

const withDraft = (
  files: FSUtil.Interface,
  path: string,
  work: (draft: string) => Effect.Effect<void, PlatformError>,
) =>
  Effect.suspend(() => {
    const draft = draftBeside(path)
    const discard = Effect.ignore(files.remove(draft, { force: true }))
    return work(draft).pipe(Effect.mapError(naming(path)), Effect.ensuring(discard), Effect.uninterruptible)
  })

/** Where nothing can take the place of a file, it is written itself. */
const writeItself = (
  files: FSUtil.Interface,
  path: string,
  content: Uint8Array,
  undo: Effect.Effect<void, PlatformError>,
) => Effect.tapError(files.writeFile(path, content), () => Effect.ignore(undo, { log: "Error" }))

/** Makes a new file. One that somebody else has made meanwhile stays, and this fails. */
export const create = (files: FSUtil.Interface, path: string, content: Uint8Array, mode?: number) =>
  withDraft(files, path, (draft) =>
    Effect.gen(function* () {
      yield* files.writeFile(draft, content, { mode })
      if (mode !== undefined) yield* files.chmod(draft, mode)
      // Some disks know no second names.
      const claim = files.writeFile(path, new Uint8Array(), { flag: "wx", mode })
      const inPlace = Effect.andThen(claim, writeItself(files, path, content, files.remove(path)))
      yield* files.link(draft, path).pipe(Effect.catch(() => inPlace))
    }),
  )

/** The file keeps its permissions, its owner and its other names. It holds `before` again if this fails. */
export const overwrite = (files: FSUtil.Interface, path: string, content: Uint8Array, before: Uint8Array) =>
  withDraft(files, path, (draft) =>
    Effect.gen(function* () {
      const { uid, gid, mode, nlink } = yield* files.stat(path)
      yield* files.access(path, { writable: true })
      const inPlace = writeItself(files, path, content, files.writeFile(path, before))
      if (Option.exists(nlink, (count) => count > 1)) return yield* inPlace

      /** The folder may be closed, and only some may give a file to its owner. */
      const claim = Effect.andThen(
        files.writeFile(draft, new Uint8Array(), { flag: "wx", mode: 0o600 }),
        files.chown(
          draft,
          Option.getOrElse(uid, () => -1),
          Option.getOrElse(gid, () => -1),
        ),
      )
      if (yield* Effect.isFailure(claim)) return yield* inPlace
      yield* files.writeFile(draft, content)
      yield* files.chmod(draft, mode & 0o7777)
      yield* files.rename(draft, path).pipe(Effect.catch(() => inPlace))
    }),
  )
