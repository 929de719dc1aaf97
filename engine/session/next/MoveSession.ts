/** Takes a session to another directory of its project, and what isn't committed yet along with it. */
import { isAbsolute, relative } from "node:path"
import { Context, Effect, Layer, Schema } from "effect"
import { AbsolutePath, storagePath } from "../../foundation/database/storedPath.ts"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { ProjectID } from "../../foundation/identifier/ProjectID.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import { makeGlobalNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as GitV2 from "../../git/GitV2.ts"
import * as ProjectV2 from "../../project/ProjectV2.ts"
import { NotFoundError } from "./sessionErrors.ts"
import * as SessionEvent from "./SessionEvent.ts"
import * as SessionStore from "./SessionStore.ts"

export const Destination = Schema.Struct({ directory: AbsolutePath }).annotate({
  identifier: "MoveSession.Destination",
})

export const Input = Schema.Struct({
  sessionID: SessionID,
  destination: Destination,
  moveChanges: Schema.optional(Schema.Boolean),
}).annotate({ identifier: "MoveSession.Input" })
export type Input = typeof Input.Type

export class DestinationNotFoundError extends Schema.TaggedError<DestinationNotFoundError>()(
  "MoveSession.DestinationNotFoundError",
  { directory: AbsolutePath },
) {
  override get message() {
    return `Destination directory not found: ${this.directory}`
  }
}

export class DestinationProjectMismatchError extends Schema.TaggedError<DestinationProjectMismatchError>()(
  "MoveSession.DestinationProjectMismatchError",
  { expected: ProjectID, actual: ProjectID },
) {
  override get message() {
    return "Destination directory belongs to another project"
  }
}

export class CaptureChangesError extends Schema.TaggedError<CaptureChangesError>()("MoveSession.CaptureChangesError", {
  message: Schema.String,
}) {}

export class ApplyChangesError extends Schema.TaggedError<ApplyChangesError>()("MoveSession.ApplyChangesError", {
  message: Schema.String,
}) {}

/** The session has moved, and its changes are in both directories. */
export class ResetSourceChangesError extends Schema.TaggedError<ResetSourceChangesError>()(
  "MoveSession.ResetSourceChangesError",
  { directory: AbsolutePath, message: Schema.String, cause: Schema.optional(Schema.Defect()) },
) {}

export type MoveError =
  | NotFoundError
  | DestinationNotFoundError
  | DestinationProjectMismatchError
  | CaptureChangesError
  | ApplyChangesError
  | ResetSourceChangesError

export interface Interface {
  readonly moveSession: (input: Input) => Effect.Effect<void, MoveError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/ControlPlaneMoveSession") {}

const notInGit = (place: "Source" | "Destination") => ({ message: `${place} is not a Git repository` })

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const events = yield* EventV2.Service
    const files = yield* FSUtil.Service
    const git = yield* GitV2.Service
    const projects = yield* ProjectV2.Service
    const store = yield* SessionStore.Service

    /** The one address of a directory. Where there is none, the session couldn't be opened any more. */
    const addressOf = Effect.fnUntraced(function* (directory: AbsolutePath) {
      if (isAbsolute(directory) && (yield* files.isDir(directory)))
        return AbsolutePath.make(yield* files.resolve(directory))
      return yield* new DestinationNotFoundError({ directory })
    })

    const capture = Effect.fnUntraced(function* (path: AbsolutePath) {
      const repository = yield* git.repo.discover(path)
      if (!repository) return yield* new CaptureChangesError(notInGit("Source"))
      return yield* Effect.mapError(
        git.change.capture({ repository, path }),
        ({ message }) => new CaptureChangesError({ message }),
      )
    })

    const apply = Effect.fnUntraced(function* (path: AbsolutePath, changes: GitV2.ChangeSet) {
      const repository = yield* git.repo.discover(path)
      if (!repository) return yield* new ApplyChangesError(notInGit("Destination"))
      yield* Effect.mapError(
        git.change.apply({ repository, path, changes }),
        ({ message }) => new ApplyChangesError({ message }),
      )
    })

    const discard = Effect.fnUntraced(function* (directory: AbsolutePath, changes: GitV2.ChangeSet) {
      const failed = ({ message, cause }: { readonly message: string; readonly cause?: unknown }) =>
        new ResetSourceChangesError({ directory, message, cause })
      const repository = yield* git.repo.discover(directory)
      if (!repository) return yield* failed(notInGit("Source"))
      // An agent or the user may have gone on there, and nobody has a copy of that.
      if ((yield* Effect.mapError(capture(directory), failed)) !== changes)
        return yield* failed({ message: "The source has changed meanwhile, so its changes stay there as well" })
      const extent = { index: "preserve", untracked: "remove" } as const
      yield* Effect.mapError(git.change.discard({ repository, path: directory, ...extent }), failed)
    })

    return Service.of({
      moveSession: Effect.fn("MoveSession.moveSession")(function* ({ sessionID, destination, moveChanges = false }) {
        const session = yield* store.get(sessionID)
        if (!session) return yield* new NotFoundError({ sessionID })
        const from = session.location.directory
        if (from === destination.directory) return
        const to = yield* addressOf(destination.directory)
        if (from === to) return
        const [source, target] = yield* Effect.all([projects.resolve(from), projects.resolve(to)])
        if (session.projectID !== target.id)
          return yield* new DestinationProjectMismatchError({ expected: session.projectID, actual: target.id })

        const subdirectory = storagePath(relative(target.directory, to))
        const changes = moveChanges && source.directory !== target.directory ? yield* capture(from) : ""
        const finish = Effect.gen(function* () {
          if (changes) yield* apply(to, changes)
          yield* events.publish(SessionEvent.Moved, {
            sessionID,
            timestamp: Date.now(),
            location: { directory: to },
            subdirectory,
          })
          if (changes) yield* discard(from, changes)
        })
        // When the caller goes away in between, the changes would be in both directories, and not fit another time.
        yield* Effect.uninterruptible(finish)
      }),
    })
  }),
)

export const node = makeGlobalNode({
  service: Service,
  layer,
  deps: [EventV2.node, FSUtil.node, GitV2.node, ProjectV2.node, SessionStore.node],
})

export const use = serviceUse(Service)
