/**
 * Lets one piece of work at a time act on a session. Who asks for a run joins the one that is going on, or the one that
 * waits for a shell command or for a cancelled run to end.
 */
import { Cause, Deferred, Effect, Exit, Fiber, type Latch, Schema, type Scope, Semaphore } from "effect"

/** Something else is going on. */
export class RunnerBusy extends Schema.TaggedError<RunnerBusy>()("RunnerBusy", {}) {}

export class RunnerCancelled extends Schema.TaggedError<RunnerCancelled>()("RunnerCancelled", {}) {}

interface Work<A, E> {
  readonly effect: Effect.Effect<A, E>
  readonly done: Deferred.Deferred<A, E | RunnerCancelled>
}

interface Task<A, E> extends Work<A, E> {
  readonly kind: "run" | "shell"
  /** Opens when the task can be stopped without harm. */
  readonly ready: Latch.Latch | undefined
  readonly fiber: Fiber.Fiber<void>
  isCancelled: boolean
}

export interface Runner<A, E> {
  readonly isBusy: () => boolean
  /** The run goes on if the caller stops waiting. */
  readonly ensureRunning: (
    work: Effect.Effect<A, E>,
    isStopped?: () => boolean,
  ) => Effect.Effect<A, E | RunnerCancelled>
  /** The command ends if the caller stops waiting. */
  readonly startShell: (
    work: Effect.Effect<A, E>,
    ready?: Latch.Latch,
    isStopped?: () => boolean,
  ) => Effect.Effect<A, E | RunnerBusy | RunnerCancelled>
  /** Returns when the work has ended. What waited for it doesn't start. */
  readonly cancel: Effect.Effect<void>
}

export interface Options {
  readonly onBusy: Effect.Effect<void>
  readonly onIdle: Effect.Effect<void>
}

const wasStopped = (isCancelled: boolean, exit: Exit.Exit<unknown, unknown>) =>
  Exit.isFailure(exit) &&
  (Cause.hasInterruptsOnly(exit.cause) ||
    (isCancelled && Cause.hasInterrupts(exit.cause) && !Cause.hasDies(exit.cause)))

const never = () => false

/** Its runs live in the scope. What a stop reached before it could begin is told by `isStopped`. */
export const make = <A, E>(scope: Scope.Scope, { onBusy, onIdle }: Options): Runner<A, E> => {
  // Held until all have heard that the session is idle, so that nobody hears of the next turn before that.
  const inOrder = Semaphore.makeUnsafe(1).withPermits(1)
  let current: Task<A, E> | undefined
  let next: Work<A, E> | undefined

  const rest = Effect.ignoreCause(onIdle, { log: true })

  const workOf = (effect: Effect.Effect<A, E>): Work<A, E> => ({ effect, done: Deferred.makeUnsafe() })

  const begin = Effect.fnUntraced(function* (kind: Task<A, E>["kind"], work: Work<A, E>, ready?: Latch.Latch) {
    const whole = Effect.exit(Effect.interruptible(work.effect)).pipe(
      Effect.tap(ready?.open ?? Effect.void),
      Effect.flatMap(finish),
    )
    const fiber: Fiber.Fiber<void> = yield* Effect.forkIn(whole, scope, { uninterruptible: true })
    const task = { ...work, kind, ready, fiber, isCancelled: false }
    // A scope that is closed starts nothing any more.
    if (fiber.pollUnsafe()) yield* Effect.andThen(rest, Deferred.fail(work.done, new RunnerCancelled()))
    else current = task
    return task
  })

  const goOn = Effect.suspend(() => {
    const queued = next
    current = next = undefined
    return queued ? begin("run", queued) : rest
  })

  const finish = (exit: Exit.Exit<A, E>): Effect.Effect<void> =>
    inOrder(
      Effect.gen(function* () {
        const ended = current!
        yield* goOn
        const result = wasStopped(ended.isCancelled, exit) ? Exit.fail(new RunnerCancelled()) : exit
        yield* Deferred.done(ended.done, result)
      }),
    )

  const stop = ({ fiber, ready }: Task<A, E>) => Effect.andThen(ready?.await ?? Effect.void, Fiber.interrupt(fiber))

  /** From here on nobody joins the work that goes on. Gives what is left to do. */
  const giveUp = Effect.sync(() => {
    const [task, queued] = [current, next]
    next = undefined
    if (task) task.isCancelled = true
    return Effect.andThen(
      task ? stop(task) : Effect.void,
      queued ? Deferred.fail(queued.done, new RunnerCancelled()) : Effect.void,
    )
  })

  const joined = Effect.fnUntraced(function* (effect: Effect.Effect<A, E>, isStopped: () => boolean) {
    if (isStopped()) return yield* new RunnerCancelled()
    if (current?.kind === "run" && !current.isCancelled) return current
    if (next) return next
    const work = workOf(effect)
    if (!current) return yield* begin("run", work)
    next = work
    return work
  })

  return {
    isBusy: () => current !== undefined,
    ensureRunning: (effect, isStopped = never) =>
      Effect.flatMap(Effect.uninterruptible(inOrder(joined(effect, isStopped))), ({ done }) => Deferred.await(done)),
    startShell: (effect, ready, isStopped = never) =>
      Effect.uninterruptibleMask((restore) =>
        Effect.gen(function* () {
          const task = yield* inOrder(
            Effect.suspend(() =>
              current ? new RunnerBusy() : Effect.andThen(onBusy, begin("shell", workOf(effect), ready)),
            ),
          )
          // It begins all the same, so that the conversation tells what became of it.
          if (isStopped()) yield* stop(task)
          return yield* Effect.onInterrupt(restore(Deferred.await(task.done)), () => stop(task))
        }),
      ),
    // Who asks for it can go away, or be part of the work that ends here.
    cancel: Effect.uninterruptibleMask((restore) =>
      inOrder(giveUp).pipe(
        Effect.flatMap((stopped) => Effect.forkDetach(stopped, { startImmediately: true })),
        Effect.flatMap((fiber) => Effect.asVoid(restore(Fiber.join(fiber)))),
      ),
    ),
  }
}
