/** Starts other programs and ends them, with everything that they started, when their scope closes. */
import * as NodeChildProcessSpawner from "@effect/platform-node/NodeChildProcessSpawner"
import { Effect, Exit, Latch, Layer, Stream } from "effect"
import * as PlatformError from "effect/PlatformError"
import * as ChildProcess from "effect/process/ChildProcess"
import * as Spawner from "effect/process/ChildProcessSpawner"
import { errorMessage } from "../error/errorFormat.ts"
import { filesystem, path } from "../service/LayerNodePlatform.ts"
import { makeGlobalNode } from "../service/Node.ts"
import { findOnWindows } from "./findOnWindows.ts"
import { spawnPipeline } from "./spawnPipeline.ts"

export const Service = Spawner.ChildProcessSpawner

/** A child that ignores its stop signal must not hold up the closing of its scope for ever. */
const grace = "5 seconds"

const bounded = ({ command, args, options }: ChildProcess.StandardCommand) =>
  ChildProcess.make(command, args, { ...options, forceKillAfter: options.forceKillAfter ?? grace })

/** Says in the message what went wrong, not only where. */
const explained = (error: PlatformError.PlatformError) =>
  error.reason._tag === "BadArgument"
    ? error
    : PlatformError.systemError({ ...error.reason, description: errorMessage(error.reason.cause) })

type Handle = Spawner.ChildProcessHandle

const ownStatus = new WeakMap<Handle, Handle["exitStatus"]>()

/** How a program ended, at once: what it left in the background may hold its output open for ever. */
export const exitStatusOf = (handle: Handle): Handle["exitStatus"] => ownStatus.get(handle) ?? handle.exitStatus

/**
 * Holds the exit back until those who read the output have all of it: they usually stop reading once they know the exit
 * code.
 */
const afterOutput = (handle: Handle): Handle => {
  const idle = Latch.makeUnsafe(true)
  let readers = 0
  const count = (change: number) =>
    Effect.sync(() => {
      readers += change
      return readers === 0 ? idle.openUnsafe() : idle.closeUnsafe()
    })
  const counted = <A, E>(output: Stream.Stream<A, E>): Stream.Stream<A, E> =>
    Stream.unwrap(
      Effect.as(
        Effect.acquireRelease(count(1), () => count(-1)),
        output,
      ),
    )
  const delayed = <A>(exit: Effect.Effect<A, PlatformError.PlatformError>) =>
    Effect.exit(handle.exitStatus).pipe(Effect.andThen(idle.await), Effect.andThen(exit), Effect.mapError(explained))
  const held = Spawner.makeHandle({
    ...handle,
    stdout: counted(handle.stdout),
    stderr: counted(handle.stderr),
    all: counted(handle.all),
    exitCode: delayed(handle.exitCode),
    exitStatus: delayed(handle.exitStatus),
  })
  ownStatus.set(held, Effect.mapError(handle.exitStatus, explained))
  return held
}

/** What a command left running in the background after it ended well may stay, such as a server that it started. */
const keepBackground = (handle: Handle) =>
  Effect.gen(function* () {
    if (yield* handle.isRunning) return
    const status = yield* handle.exitStatus
    if (status._tag === "Signaled" || status.code === 0) yield* Effect.asVoid(handle.unref)
  }).pipe(Effect.ignore)

/**
 * A program closes its output a moment before its end is known, and a busy machine makes that moment long. Whoever has
 * read all of the output and needs no more would otherwise stop what is about to end well.
 */
const awaitEndAfterOutput = (handle: Handle) => {
  let isClosed = false
  const noted = <A, E>(output: Stream.Stream<A, E>) =>
    Stream.onEnd(
      output,
      Effect.sync(() => void (isClosed = true)),
    )
  const ended = Effect.suspend(() =>
    isClosed ? Effect.ignore(Effect.timeout(Effect.interruptible(handle.exitStatus), grace)) : Effect.void,
  )
  return { ended, handle: Spawner.makeHandle({ ...handle, stdout: noted(handle.stdout), all: noted(handle.all) }) }
}

export const layer = Layer.effect(
  Service,
  Effect.map(Service, (platform) => {
    const spawn = Effect.fnUntraced(function* (command: ChildProcess.StandardCommand) {
      const started = yield* Effect.mapError(platform.spawn(findOnWindows(bounded(command))), explained)
      const { handle, ended } = awaitEndAfterOutput(started)
      yield* Effect.addFinalizer((exit) =>
        Effect.andThen(Exit.isSuccess(exit) ? ended : Effect.void, keepBackground(handle)),
      )
      return handle
    })
    return Spawner.make((command) =>
      Effect.map(command._tag === "PipedCommand" ? spawnPipeline(command, spawn) : spawn(command), afterOutput),
    )
  }),
).pipe(Layer.provide(NodeChildProcessSpawner.layer))

export const node = makeGlobalNode({ service: Service, layer, deps: [filesystem, path] })
