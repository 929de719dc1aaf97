/**
 * Work that outlives the call which started it, such as the task of another agent. Every directory has jobs of its own;
 * ended ones stay known until their identifier is used again.
 */
import { Cause, Context, Deferred, Effect, Exit, Fiber, Layer, Option, Scope } from "effect"
import { errorMessage } from "../foundation/error/errorFormat.ts"
import * as Identifier from "../foundation/identifier/Identifier.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import { makeGlobalNode } from "../foundation/service/Node.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"

export type Status = "running" | "completed" | "cancelled" | "error"

export interface Info {
  readonly id: string
  readonly type: string
  readonly title?: string | undefined
  readonly status: Status
  readonly started_at: number
  readonly completed_at?: number
  /** With `background`, nobody waits for the job any more. */
  readonly metadata?: Readonly<Record<string, unknown>> | undefined
  readonly output?: string
  readonly error?: string
}

type Run = Effect.Effect<string, unknown>

export interface StartInput extends Pick<Info, "type" | "title" | "metadata"> {
  readonly id?: string | undefined
  /** Runs when the job is promoted. Its failure changes nothing. */
  readonly onPromote?: Effect.Effect<unknown, unknown> | undefined
  readonly run: Run
}

export interface Waited {
  readonly info?: Info
  readonly timedOut: boolean
}

export interface Interface {
  /** A job of that identifier that is still running stays, and the new work isn't done. */
  readonly start: (input: StartInput) => Effect.Effect<Info>
  /** Lets a running job do more, after what it does already. False when there is none. */
  readonly extend: (input: { readonly id: string; readonly run: Run }) => Effect.Effect<boolean>
  /** The oldest first. */
  readonly list: () => Effect.Effect<ReadonlyArray<Info>>
  readonly get: (id: string) => Effect.Effect<Info | undefined>
  /** Gives the job as it ended, or as it is after `timeout` milliseconds. */
  readonly wait: (input: { readonly id: string; readonly timeout?: number | undefined }) => Effect.Effect<Waited>
  /** Waits for ever if the job is missing or has ended. */
  readonly waitForPromotion: (id: string) => Effect.Effect<Info>
  /** Tells everybody who waits that the job goes on in the background. */
  readonly promote: (id: string) => Effect.Effect<Info | undefined>
  /** Returns when the job's work has stopped. */
  readonly cancel: (id: string) => Effect.Effect<Info | undefined>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/BackgroundJob") {}

/** A job that has ended never changes again. */
interface Job {
  info: Info
  readonly scope: Scope.Closeable
  readonly done: Deferred.Deferred<Info>
  readonly promoted: Deferred.Deferred<Info>
  /** Completed when the latest run has ended, in whatever way. */
  tail: Deferred.Deferred<void>
  runs: number
  pending: number
  output: { readonly sequence: number; readonly text: string } | undefined
  onPromote: StartInput["onPromote"]
}

/** A record that was handed out never changes. */
const copyOf = ({ info }: Job): Info => (info.metadata ? { ...info, metadata: { ...info.metadata } } : info)

const isRunning = (job: Job | undefined): job is Job => job?.info.status === "running"

const statusAfter = (exit: Exit.Exit<string, unknown>): Status => {
  if (Exit.isSuccess(exit)) return "completed"
  return Cause.hasInterruptsOnly(exit.cause) ? "cancelled" : "error"
}

/** Jobs that live as long as the scope. */
export const make = Effect.gen(function* () {
  const registry = yield* Effect.scope
  const jobs = new Map<string, Job>()

  const end = (job: Job, status: Status, facts: Pick<Info, "output" | "error">) => {
    job.info = { ...job.info, status, completed_at: Date.now(), ...facts }
    job.onPromote = undefined
    job.pending = 0
    return Deferred.succeed(job.done, copyOf(job))
  }

  /** Stops the work of a job, even if nobody waits for that: its own tasks may ask for it. */
  const stop = (job: Job) => Effect.forkIn(Scope.close(job.scope, Exit.void), registry, { startImmediately: true })

  /** One failure ends the job; otherwise its last run does. Of several results the latest run's counts. */
  const settle = Effect.fn("BackgroundJob.settle")(function* (
    job: Job,
    sequence: number,
    exit: Exit.Exit<string, unknown>,
  ) {
    if (!isRunning(job)) return
    job.pending--
    if (Exit.isSuccess(exit) && sequence >= (job.output?.sequence ?? 0)) job.output = { sequence, text: exit.value }
    if (Exit.isSuccess(exit) && job.pending > 0) return
    yield* end(job, statusAfter(exit), {
      ...(job.output && { output: job.output.text }),
      ...(Exit.isFailure(exit) && { error: errorMessage(Cause.squash(exit.cause)) }),
    })
    yield* stop(job)
  })

  /** What waits for this run is stopped before it could begin, if the run ends the job. */
  const fork = Effect.fn("BackgroundJob.fork")(function* (job: Job, run: Run) {
    const sequence = job.runs++
    const tail = yield* Deferred.make<void>()
    job.tail = tail
    yield* run.pipe(
      Effect.onExit((exit) => Effect.andThen(settle(job, sequence, exit), Deferred.succeed(tail, undefined))),
      Effect.forkIn(job.scope, { startImmediately: true, uninterruptible: true }),
    )
  })

  const start: Interface["start"] = Effect.fn("BackgroundJob.start")((input) =>
    Effect.uninterruptibleMask((restore) =>
      Effect.gen(function* () {
        const { id = Identifier.ascending("job"), type, title, metadata, onPromote, run } = input
        const present = jobs.get(id)
        if (isRunning(present)) return copyOf(present)
        const job: Job = {
          info: {
            id,
            type,
            ...(title !== undefined && { title }),
            status: "running",
            started_at: Date.now(),
            ...(metadata && { metadata: { ...metadata } }),
          },
          scope: Scope.forkUnsafe(registry),
          done: Deferred.makeUnsafe(),
          promoted: Deferred.makeUnsafe(),
          tail: Deferred.makeUnsafe(),
          runs: 0,
          pending: 1,
          output: undefined,
          onPromote,
        }
        jobs.set(id, job)
        const started = copyOf(job)
        yield* fork(job, restore(run))
        return started
      }),
    ),
  )

  const extend: Interface["extend"] = Effect.fn("BackgroundJob.extend")(({ id, run }) =>
    Effect.uninterruptibleMask((restore) =>
      Effect.suspend(() => {
        const job = jobs.get(id)
        if (!isRunning(job)) return Effect.succeed(false)
        job.pending++
        return Effect.as(fork(job, restore(Effect.andThen(Deferred.await(job.tail), run))), true)
      }),
    ),
  )

  const wait: Interface["wait"] = Effect.fn("BackgroundJob.wait")(function* ({ id, timeout }) {
    const job = jobs.get(id)
    if (!job) return { timedOut: false }
    const before = copyOf(job)
    if (!isRunning(job)) return { info: before, timedOut: false }
    if (timeout === undefined) return { info: yield* Deferred.await(job.done), timedOut: false }
    const ended = timeout > 0 ? yield* Effect.timeoutOption(Deferred.await(job.done), timeout) : Option.none()
    return Option.match(ended, {
      onNone: () => ({ info: before, timedOut: true }),
      onSome: (info) => ({ info, timedOut: false }),
    })
  })

  const promote: Interface["promote"] = Effect.fn("BackgroundJob.promote")(function* (id) {
    const job = jobs.get(id)
    if (!isRunning(job)) return undefined
    if (job.info.metadata?.["background"] === true) return copyOf(job)
    const { onPromote } = job
    job.info = { ...job.info, metadata: { ...job.info.metadata, background: true } }
    job.onPromote = undefined
    const promoted = copyOf(job)
    yield* Deferred.succeed(job.promoted, promoted)
    if (onPromote) yield* Effect.ignoreCause(onPromote)
    return promoted
  })

  const cancel: Interface["cancel"] = Effect.fn("BackgroundJob.cancel")(function* (id) {
    const job = jobs.get(id)
    if (!isRunning(job)) return job && copyOf(job)
    yield* end(job, "cancelled", {})
    const cancelled = copyOf(job)
    yield* Fiber.join(yield* stop(job))
    return cancelled
  })

  return Service.of({
    start,
    extend,
    list: Effect.fn("BackgroundJob.list")(() =>
      Effect.sync(() => [...jobs.values()].map(copyOf).toSorted((one, other) => one.started_at - other.started_at)),
    ),
    get: Effect.fn("BackgroundJob.get")((id) =>
      Effect.sync(() => {
        const job = jobs.get(id)
        return job && copyOf(job)
      }),
    ),
    wait,
    waitForPromotion: Effect.fn("BackgroundJob.waitForPromotion")((id) =>
      Effect.suspend(() => {
        const job = jobs.get(id)
        if (!isRunning(job)) return Effect.never
        return job.info.metadata?.["background"] === true ? Effect.succeed(copyOf(job)) : Deferred.await(job.promoted)
      }),
    ),
    promote,
    cancel,
  })
})

/** Asks the jobs of the directory in which it is called. */
export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const state = yield* InstanceState.make(() => make, { endsWork: true })
    const here = <A>(ask: (jobs: Interface) => Effect.Effect<A>) => InstanceState.useEffect(state, ask)
    return Service.of({
      start: (input) => here((jobs) => jobs.start(input)),
      extend: (input) => here((jobs) => jobs.extend(input)),
      list: () => here((jobs) => jobs.list()),
      get: (id) => here((jobs) => jobs.get(id)),
      wait: (input) => here((jobs) => jobs.wait(input)),
      waitForPromotion: (id) => here((jobs) => jobs.waitForPromotion(id)),
      promote: (id) => here((jobs) => jobs.promote(id)),
      cancel: (id) => here((jobs) => jobs.cancel(id)),
    })
  }),
)

export const node = makeGlobalNode({ service: Service, layer, deps: [] })

export const use = serviceUse(Service)
