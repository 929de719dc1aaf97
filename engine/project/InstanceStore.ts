/**
 * The open directories. Every request names one: the first opens it, and it stays open until somebody disposes it.
 *
 *     yield* InstanceStore.use.provide({ directory }, Vcs.use.status())
 */
import { existsSync } from "node:fs"
import { Cause, Context, Deferred, Effect, Exit, Fiber, Layer } from "effect"
import { errorMessage } from "../foundation/error/errorFormat.ts"
import { GlobalBus } from "../foundation/event/GlobalBus.ts"
import { type InstanceContext, InstanceRef } from "../foundation/instance/InstanceRef.ts"
import { disposeInstance } from "../foundation/instance/instanceRegistry.ts"
import { WorkspaceContext } from "../foundation/instance/WorkspaceContext.ts"
import { unbound } from "../foundation/service/LayerNode.ts"
import { makeGlobalNode, tags } from "../foundation/service/Node.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import { directoryAddress } from "./directoryAddress.ts"
import * as InstanceBootstrap from "./InstanceBootstrap.ts"
import * as Project from "./Project.ts"

export interface Instance extends InstanceContext {
  /** Another one, once the directory's repository has become part of another project. */
  readonly project: Project.Info
}

export interface LoadInput {
  readonly directory: string
  /** Given together, these two are taken as they are, and nobody looks for the directory's repository. */
  readonly worktree?: string | undefined
  readonly project?: Project.Info | undefined
}

export interface Interface {
  /** However many ask at once, the directory is opened once. When that fails, the next one tries again. */
  readonly load: (input: LoadInput) => Effect.Effect<Instance>
  /** Closes the directory and opens it anew. Whoever asks for it meanwhile waits for the new instance. */
  readonly reload: (input: LoadInput) => Effect.Effect<Instance>
  /** Does nothing when the directory has been opened anew since. */
  readonly dispose: (instance: InstanceContext) => Effect.Effect<void>
  /** Whatever still belongs to the directory ends, open or not. */
  readonly disposeDirectory: (directory: string) => Effect.Effect<void>
  readonly disposeAll: () => Effect.Effect<void>
  /** Runs an operation in the directory's instance. */
  readonly provide: <A, E, R>(input: LoadInput, operation: Effect.Effect<A, E, R>) => Effect.Effect<A, E, R>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/InstanceStore") {}

type Opening = Deferred.Deferred<Instance>

const announceDisposal = (directory: string, project: string | undefined) =>
  Effect.sync(() => {
    GlobalBus.emit("event", {
      directory,
      project,
      workspace: WorkspaceContext.workspaceID,
      payload: { type: "server.instance.disposed", properties: { directory } },
    })
  })

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const projects = yield* Project.Service
    const bootstrap = yield* InstanceBootstrap.Service
    const scope = yield* Effect.scope
    const openings = new Map<string, Opening>()
    /** Directories that were gone when they were opened, such as those on a disk that wasn't connected yet. */
    const gone = new Set<string>()

    /** Late work must not remove the instance that took the place of its own. */
    const forget = (directory: string, opening: Opening) => {
      if (openings.get(directory) === opening) openings.delete(directory)
    }

    /** Whoever works in an open directory would otherwise go on with a project that may be gone. */
    const followProject = Effect.fnUntraced(function* (formerID: Project.ID) {
      for (const opening of [...openings.values()].filter(Deferred.isDoneUnsafe)) {
        const instance: { project: Project.Info } & Instance = yield* Deferred.await(opening)
        if (instance.project.id === formerID)
          instance.project = (yield* projects.fromDirectory(instance.directory)).project
      }
    })

    const contextOf = Effect.fnUntraced(function* ({ directory, worktree, project }: LoadInput) {
      if (worktree !== undefined && project) return { directory, worktree, project }
      const found = yield* projects.fromDirectory(directory)
      if (found.formerID) yield* followProject(found.formerID)
      return { directory, worktree: found.sandbox, project: found.project }
    })

    const boot = Effect.fn("InstanceStore.boot")(
      function* (input: LoadInput) {
        if (!existsSync(input.directory)) gone.add(input.directory)
        const instance: Instance = yield* contextOf(input)
        yield* Effect.provideService(bootstrap.run(), InstanceRef, instance)
        return instance
      },
      // What services keep for a directory includes its errors, and the next one to open it may have mended them.
      (work, { directory }) => Effect.onError(work, () => Effect.promise(() => disposeInstance(directory))),
    )

    /** The work belongs to the store: it goes on when those who asked for it no longer wait. */
    const open = (directory: string, work: Effect.Effect<Instance>) => {
      const opening: Opening = Deferred.makeUnsafe()
      openings.set(directory, opening)
      const settle = (exit: Exit.Exit<Instance>) => {
        if (Exit.isFailure(exit)) forget(directory, opening)
        Deferred.doneUnsafe(opening, exit)
      }
      // An observer hears the end also when the store has closed and the work never begins.
      return Effect.map(Effect.forkIn(work, scope), (task) => {
        task.addObserver(settle)
        return opening
      })
    }

    /** Nobody else can come between the look at what is open and the step that it leads to. */
    const inOneStep = (choose: () => Effect.Effect<Opening>) =>
      Effect.flatMap(Effect.uninterruptible(Effect.suspend(choose)), Deferred.await)

    const release = Effect.fnUntraced(function* (directory: string, project: string | undefined) {
      yield* Effect.promise(() => disposeInstance(directory))
      yield* announceDisposal(directory, project)
    })

    const disposeContext = Effect.fn("InstanceStore.disposeContext")(function* (instance: InstanceContext) {
      const { directory, project } = instance
      yield* Effect.logInfo("disposing instance", { directory })
      yield* release(directory, project.id)
    })

    const closings = new Map<Opening, Deferred.Deferred<void>>()
    /** Whoever closes it meanwhile waits for the same end. */
    const closeOnce = Effect.fnUntraced(function* (directory: string, opening: Opening, instance: Instance) {
      const present = closings.get(opening)
      if (present) return yield* Deferred.await(present)
      const closing = Deferred.makeUnsafe<void>()
      closings.set(opening, closing)
      const settle = (exit: Exit.Exit<void>) =>
        Effect.sync(() => {
          forget(directory, opening)
          closings.delete(opening)
          Deferred.doneUnsafe(closing, exit)
        })
      yield* Effect.uninterruptible(Effect.onExit(disposeContext(instance), settle))
    })

    /** Waits for a directory that is still opening. One that couldn't be opened has nothing to dispose. */
    const disposeOpening = Effect.fnUntraced(function* (directory: string, opening: Opening, only?: InstanceContext) {
      const exit = yield* Effect.exit(Deferred.await(opening))
      const isMeant = Exit.isSuccess(exit) && (only === undefined || only === exit.value)
      if (isMeant && openings.get(directory) === opening) yield* closeOnce(directory, opening, exit.value)
      return exit
    })

    const disposeEach = Effect.fn("InstanceStore.disposeAll")(function* () {
      yield* Effect.logInfo("disposing all instances")
      for (const [key, opening] of [...openings]) {
        const exit = yield* disposeOpening(key, opening)
        if (Exit.isFailure(exit))
          yield* Effect.logWarning("instance dispose failed", { key, cause: errorMessage(Cause.squash(exit.cause)) })
      }
    })
    const start = Effect.runForkWith(yield* Effect.context<never>())
    let disposal: Fiber.Fiber<void> | undefined
    /** Whoever comes while it is under way joins in. */
    const disposeAll = Effect.suspend(() => {
      if (disposal) return Fiber.join(disposal)
      const task = start(disposeEach())
      disposal = task
      task.addObserver(() => (disposal = undefined))
      return Fiber.join(task)
    })
    yield* Effect.addFinalizer(() => Effect.ignoreCause(disposeAll))

    const openAnew = (input: LoadInput) => {
      const directory = directoryAddress(input.directory)
      const previous = openings.get(directory)
      gone.delete(directory)
      const work = Effect.gen(function* () {
        yield* Effect.logInfo("reloading instance", { directory })
        if (previous) {
          yield* Effect.exit(Deferred.await(previous))
          yield* release(directory, input.project?.id)
        }
        return yield* boot({ ...input, directory })
      })
      return open(directory, work)
    }

    const load = Effect.fn("InstanceStore.load")((input: LoadInput) =>
      inOneStep(() => {
        const directory = directoryAddress(input.directory)
        const present = openings.get(directory)
        // Nothing was known of its settings and its repository.
        if (gone.has(directory) && existsSync(directory)) return openAnew(input)
        if (present) return Effect.succeed(present)
        const work = Effect.andThen(Effect.logInfo("creating instance", { directory }), boot({ ...input, directory }))
        return open(directory, work)
      }),
    )

    return Service.of({
      load,
      reload: Effect.fn("InstanceStore.reload")((input) => inOneStep(() => openAnew(input))),
      dispose: Effect.fn("InstanceStore.dispose")((instance) => {
        const opening = openings.get(instance.directory)
        return opening ? Effect.asVoid(disposeOpening(instance.directory, opening, instance)) : disposeContext(instance)
      }),
      disposeDirectory: Effect.fn("InstanceStore.disposeDirectory")((path) => {
        const directory = directoryAddress(path)
        const opening = openings.get(directory)
        // Some services work in directories that nobody has opened here.
        return opening
          ? Effect.asVoid(disposeOpening(directory, opening))
          : Effect.promise(() => disposeInstance(directory))
      }),
      disposeAll: () => disposeAll,
      provide: (input, operation) =>
        Effect.flatMap(load(input), (instance) => Effect.provideService(operation, InstanceRef, instance)),
    })
  }),
)

export const bootstrapNode = unbound(InstanceBootstrap.Service, tags.values.global)

export const node = makeGlobalNode({ service: Service, layer, deps: [Project.node, bootstrapNode] })

export const use = serviceUse(Service)
