/** Copies of a project: further directories that hold it, each noted with the strategy that made it. */
import { Context, Effect, Layer, Schema } from "effect"
import { isAbsolute, join } from "node:path"
import * as Database from "../../foundation/database/Database.ts"
import { AbsolutePath } from "../../foundation/database/storedPath.ts"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import * as Location from "../../foundation/event/Location.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { ProjectID } from "../../foundation/identifier/ProjectID.ts"
import * as Slug from "../../foundation/identifier/Slug.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as GitV2 from "../../git/GitV2.ts"
import * as ProjectDirectories from "../ProjectDirectories.ts"
import { DirectoriesUpdated } from "../ProjectEvent.ts"
import { claimFolder, leaveFolder } from "./claimFolder.ts"
import {
  DirectoryUnavailableError,
  type ListEntry,
  makeGitWorktreeStrategy,
  type Strategy,
  type StrategyError,
  StrategyID,
} from "./copyStrategy.ts"
import { makeTreeRemoval, treeRemovalDeps } from "./treeRemoval.ts"

export * from "./copyStrategy.ts"

/** Any other name would lead out of the folder for copies. */
const isFolderName = (name: string) => /^(?!\.{1,2}$)[^/\\\0]+$/.test(name)

/**
 * A NUL character can't be part of a path, so "/a\0b" is refused here although it is absolute.
 */
const isPath = (directory: string) => isAbsolute(directory) && !directory.includes("\0")

/**
 * The schema doesn't say what a fit name looks like. `create` makes up a name when there is none,
 * and checks it as a folder name before anything is written.
 */
export const CreateInput = Schema.Struct({
  projectID: ProjectID,
  sourceDirectory: AbsolutePath,
  /** The folder in which the copy gets one of its own. */
  directory: AbsolutePath,
  strategy: StrategyID,
  name: Schema.optional(Schema.String),
})
export type CreateInput = typeof CreateInput.Type

export const RemoveInput = Schema.Struct({
  projectID: ProjectID,
  directory: AbsolutePath,
  /** Also when changes in the copy are lost with it. */
  force: Schema.optional(Schema.Boolean),
})
export type RemoveInput = typeof RemoveInput.Type

export const Copy = Schema.Struct({ directory: AbsolutePath })
export type Copy = typeof Copy.Type

export const RefreshInput = Schema.Struct({ projectID: ProjectID }).annotate({ identifier: "ProjectCopy.RefreshInput" })
export type RefreshInput = typeof RefreshInput.Type

/**
 * Directories, not copies: `updated` has those whose note the store reports as written, `removed`
 * those whose note is gone. Both are empty when the notes were already right.
 */
export const RefreshResult = Schema.Struct({
  updated: Schema.Array(AbsolutePath),
  removed: Schema.Array(AbsolutePath),
}).annotate({ identifier: "ProjectCopy.RefreshResult" })
export type RefreshResult = typeof RefreshResult.Type

const place = { directory: AbsolutePath }

export class SourceDirectoryNotFoundError extends Schema.TaggedError<SourceDirectoryNotFoundError>()(
  "ProjectCopy.SourceDirectoryNotFoundError",
  place,
) {}
export class DestinationExistsError extends Schema.TaggedError<DestinationExistsError>()(
  "ProjectCopy.DestinationExistsError",
  place,
) {}
/** No place for a copy, or one that the project doesn't know as a copy. */
export class InvalidDirectoryError extends Schema.TaggedError<InvalidDirectoryError>()(
  "ProjectCopy.InvalidDirectoryError",
  place,
) {}
/**
 * Comes from `create` for the strategy that the input asks for, and from `remove` for the one
 * noted with the copy, which may not be registered in this process.
 */
export class StrategyUnavailableError extends Schema.TaggedError<StrategyUnavailableError>()(
  "ProjectCopy.StrategyUnavailableError",
  { strategy: StrategyID },
) {}
export class DuplicateStrategyError extends Schema.TaggedError<DuplicateStrategyError>()(
  "ProjectCopy.DuplicateStrategyError",
  { strategy: StrategyID },
) {}

export interface Interface {
  /**
   * Strategies are held in memory as long as the layer lives. A second one with the same ID fails,
   * and the first stays in place.
   */
  readonly register: (strategy: Strategy) => Effect.Effect<void, DuplicateStrategyError>
  readonly create: (
    input: CreateInput,
  ) => Effect.Effect<
    Copy,
    | StrategyUnavailableError
    | SourceDirectoryNotFoundError
    | InvalidDirectoryError
    | DestinationExistsError
    | StrategyError
  >
  readonly remove: (
    input: RemoveInput,
  ) => Effect.Effect<void, StrategyUnavailableError | InvalidDirectoryError | StrategyError>
  /** Notes copies that were made elsewhere, and forgets those that are gone. */
  readonly refresh: (input: RefreshInput) => Effect.Effect<RefreshResult, StrategyError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/ProjectCopy") {}

/**
 * Counts the plain name too: for "app" the candidates are "app", "app-2" and so on up to "app-10".
 */
const MAX_NAMES = 10

type Entries = ReadonlyArray<ListEntry>

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const { db } = yield* Database.Service
    const files = yield* FSUtil.Service
    const events = yield* EventV2.Service
    const directories = yield* ProjectDirectories.Service
    const strategies = new Map<StrategyID, Strategy>()

    // Gives the resolved path of an existing folder. Notes and listings are compared by this form,
    // so paths from outside pass through here first. A path that can't be resolved, or that leads
    // to something other than a folder, becomes a typed error, not a defect.
    const canonical = Effect.fnUntraced(function* (directory: string) {
      // It may be too long for a path, or lead in a circle.
      const found = isPath(directory) && (yield* Effect.catchDefect(files.resolve(directory), () => Effect.undefined))
      if (found && (yield* files.isDir(found))) return AbsolutePath.make(found)
      return yield* new DirectoryUnavailableError({ directory: AbsolutePath.make(directory) })
    })

    const strategyOf = Effect.fnUntraced(function* (id: StrategyID) {
      return strategies.get(id) ?? (yield* new StrategyUnavailableError({ strategy: id }))
    })

    // The event names the project but not the directories, so it is sent after the notes have
    // changed, when a listener that reads them gets the new state.
    const announce = (projectID: ProjectID) => events.publish(DirectoriesUpdated, { projectID })

    // Answers true when the folder now belongs to the caller, and false when the name is taken and
    // another should be tried. A failure ends the search.
    const claim = Effect.fnUntraced(function* (directory: AbsolutePath, copies: Effect.Effect<Entries, StrategyError>) {
      const claimed = claimFolder(files, directory)
      if (!(yield* Effect.mapError(claimed, () => new DirectoryUnavailableError({ directory })))) return false
      // Resolving needs an existing folder, so it has to follow the claim. The result is what can
      // be compared with the directories in the listing.
      const place = yield* canonical(directory)
      // The listing is run anew for each candidate. Should it fail, the folder that was just
      // claimed is given up again.
      const known = yield* Effect.onError(copies, () => leaveFolder(directory))
      // Of a copy that was deleted by hand, the repository may still have commits.
      const isFree = !known.some((copy) => copy.directory === place)
      // The folder was free on disk but the strategy still lists it, so it is given back before
      // the next name is tried.
      if (!isFree) yield* leaveFolder(directory)
      return isFree
    })

    const claimPlace = Effect.fnUntraced(function* (
      folder: string,
      name: string,
      copies: Effect.Effect<Entries, StrategyError>,
    ) {
      let candidate = AbsolutePath.make(join(folder, name))
      for (let number = 2; !(yield* claim(candidate, copies)); number++) {
        // The number is that of the next candidate. When "app-10" has failed it stands at 11, and
        // the error names "app-10", the last place tried.
        if (number > MAX_NAMES) return yield* new DestinationExistsError({ directory: candidate })
        candidate = AbsolutePath.make(join(folder, `${name}-${number}`))
      }
      return candidate
    })

    const register = Effect.fn("ProjectCopy.register")(function* (strategy: Strategy) {
      // Nothing is awaited between this check and the entry in the map, so two registrations of
      // one ID can't both succeed.
      if (strategies.has(strategy.id)) return yield* new DuplicateStrategyError({ strategy: strategy.id })
      strategies.set(strategy.id, strategy)
    })
    const { remove: removeTree } = yield* makeTreeRemoval
    // The map is still empty here, so a duplicate is impossible, and a failure would be a defect.
    // Git worktrees are thus available before the service is handed out.
    yield* Effect.orDie(register(makeGitWorktreeStrategy(yield* GitV2.Service, canonical, removeTree)))

    /** What the strategies know in a source. One that is no repository holds nothing. */
    const copiesIn = Effect.fnUntraced(function* (source: AbsolutePath) {
      // An entry of type "copy" gets the ID of the strategy that listed it. Others get no
      // strategy, which marks them as sources in the notes. Errors other than an unavailable
      // directory pass through and end the refresh.
      const found = yield* Effect.forEach(strategies.values(), ({ id, list }) =>
        list(source).pipe(
          Effect.map((entries) =>
            entries.map(({ directory, type }) => ({ directory, strategy: type === "copy" ? id : undefined })),
          ),
          Effect.catchTag("ProjectCopy.DirectoryUnavailableError", () => Effect.succeed([])),
        ),
      )
      return found.flat()
    })

    return Service.of({
      register,
      create: Effect.fn("ProjectCopy.create")(function* (input) {
        const { projectID, sourceDirectory, directory, strategy, name = Slug.create() } = input
        // An unknown strategy is refused first, before the disk or the notes are looked at.
        const { create, list } = yield* strategyOf(strategy)
        const source = yield* canonical(sourceDirectory)
        // The resolved path is looked up, so a source reached through a symbolic link counts if
        // the folder behind it is noted for the project.
        if (!(yield* directories.contains({ projectID, directory: source })))
          return yield* new SourceDirectoryNotFoundError({ directory: source })
        // This comes before the folder is made, so that refused input leaves nothing on disk.
        if (!isPath(directory) || !isFolderName(name))
          return yield* new InvalidDirectoryError({ directory: AbsolutePath.make(join(directory, name)) })
        yield* Effect.orDie(files.ensureDir(directory))
        // The listing is handed over as an effect that hasn't run. `claim` runs it after it has
        // taken a folder.
        const place = yield* claimPlace(directory, name, list(source))
        // From here on the claimed folder is ours to clean up: if the strategy fails or is
        // interrupted, it is given up, and no note has been written yet.
        const copy = yield* Effect.onError(create({ directory: place, sourceDirectory: source }), () =>
          leaveFolder(place),
        )
        const isNew = yield* directories.create({ projectID, ...copy, strategy, behavior: "replace" })
        if (isNew) yield* announce(projectID)
        return copy
      }),
      remove: Effect.fn("ProjectCopy.remove")(function* ({ projectID, directory, force }) {
        // The folder must still exist for this. Notes of copies that have vanished from the disk
        // are dropped by `refresh` instead.
        const copy = yield* canonical(directory)
        const noted = yield* directories.get({ projectID, directory: copy })
        // Stops both a directory that isn't noted and a source, which is noted without a strategy.
        // A source can therefore not be deleted this way.
        if (noted?.strategy === undefined) return yield* new InvalidDirectoryError({ directory: copy })
        const { remove } = yield* strategyOf(StrategyID.make(noted.strategy))
        // The copy goes before its note. If the strategy fails, for instance, the note stays and
        // the removal can be tried again.
        yield* remove({ projectID, directory: copy, force })
        if (yield* directories.remove({ projectID, directory: copy })) yield* announce(projectID)
      }),
      refresh: Effect.fn("ProjectCopy.refresh")(function* ({ projectID }) {
        const noted = yield* directories.list(projectID)
        // The filter keeps the very objects of `noted`. The search for lost copies below relies on
        // that, since `includes` compares by identity.
        const present = yield* Effect.filter(noted, ({ directory }) => files.isDir(directory), { concurrency: 8 })
        const sources = present.filter(({ strategy }) => strategy === undefined)
        const listed = yield* Effect.forEach(sources, ({ directory }) => copiesIn(directory), { concurrency: 8 })
        // Sources of one repository may list the same copies. Keyed by directory, a copy that two
        // sources report is written once, with the entry that came last.
        const found = new Map(listed.flat().map((copy) => [copy.directory, copy]))
        // A source may lie on a disk that isn't plugged in.
        const gone = noted.filter((copy) => copy.strategy !== undefined && !present.includes(copy))

        // All writes go through `tx`, so the new notes and the dropped ones take effect together
        // or not at all.
        const write = Effect.fnUntraced(function* (tx: Parameters<typeof directories.create>[1]) {
          const updated = yield* Effect.filter([...found.values()], (copy) =>
            directories.create({ projectID, ...copy, behavior: "replace" }, tx),
          )
          const removed = yield* Effect.filter(gone, ({ directory }) =>
            directories.remove({ projectID, directory }, tx),
          )
          const [news, losses] = [updated, removed].map((copies) => copies.map(({ directory }) => directory))
          return { updated: news!, removed: losses! }
        })
        // Disk and strategies have been asked by now, so the write lock, which an immediate
        // transaction takes at its start, is held just for the writes. A database error becomes a
        // defect.
        const result = yield* Effect.orDie(db.transaction(write, { behavior: "immediate" }))
        // A refresh that changes nothing stays silent, so listeners aren't woken at each start.
        if (result.updated.length + result.removed.length > 0) yield* announce(projectID)
        return result
      }),
    })
  }),
)

export const node = makeLocationNode({
  service: Service,
  layer,
  deps: [Database.node, FSUtil.node, ...treeRemovalDeps],
})

/** Looks for copies whenever the services of a location begin. */
export const refreshNode = makeLocationNode({
  name: "project-copy-refresh",
  layer: Layer.effectDiscard(
    Effect.gen(function* () {
      const copies = yield* Service
      const { project } = yield* Location.Service
      const { id: projectID } = project
      const refresh = Effect.gen(function* () {
        yield* Effect.logInfo("project copy refresh started", { projectID })
        // The refresh runs while the fields of this message are put together, so the message
        // appears after it has succeeded, with the directories it changed.
        yield* Effect.logInfo("project copy refresh done", { projectID, ...(yield* copies.refresh({ projectID })) })
      })
      // The layer is ready without waiting for the refresh, which ends with the layer's scope if
      // it is still running. Failures and defects alike become a warning and don't keep the
      // location from starting.
      yield* Effect.forkScoped(
        Effect.catchCause(refresh, (cause) => Effect.logWarning("project copy refresh failed", cause)),
      )
    }),
  ),
  deps: [node, Location.node],
})

export const use = serviceUse(Service)
