/**
 * Keeps the instance and the workspace of a request with the work that it starts outside its own task: promises that
 * plugins wait for, callbacks that a library calls later.
 *
 *     const bridge = yield* ContextBridge.make()
 *     client.onMessage((message) => bridge.promise(answer(message)))
 */
import { type Context, Effect, Fiber } from "effect"
import { type InstanceContext, InstanceRef, WorkspaceRef } from "./InstanceRef.ts"
import { WorkspaceContext } from "./WorkspaceContext.ts"

export interface Captured {
  readonly instance?: InstanceContext | undefined
  readonly workspace?: string | undefined
}

export const attachWith = <A, E, R>(
  operation: Effect.Effect<A, E, R>,
  { instance, workspace }: Captured,
): Effect.Effect<A, E, R> => {
  const inInstance = instance ? Effect.provideService(operation, InstanceRef, instance) : operation
  return workspace === undefined ? inInstance : Effect.provideService(inInstance, WorkspaceRef, workspace)
}

const ofCurrentTask = (): Captured => {
  const task = Fiber.getCurrent()
  return { instance: task?.getRef(InstanceRef), workspace: task?.getRef(WorkspaceRef) }
}

/** Gives an operation that will run elsewhere the context of whoever calls this. */
export const attach = <A, E, R>(operation: Effect.Effect<A, E, R>): Effect.Effect<A, E, R> => {
  const { instance, workspace } = ofCurrentTask()
  return attachWith(operation, { instance, workspace: WorkspaceContext.workspaceID ?? workspace })
}

export const captureSync = (): Captured => {
  const { instance, workspace } = ofCurrentTask()
  return { instance, workspace: workspace ?? WorkspaceContext.workspaceID }
}

/** What it starts runs with the services of the task that made it, and on its own: nobody's interruption reaches it. */
export interface Bridge<R> {
  /** Rejects with the operation's failure. */
  readonly promise: <A, E>(operation: Effect.Effect<A, E, R>) => Promise<A>
  readonly fork: <A, E>(operation: Effect.Effect<A, E, R>) => Fiber.Fiber<A, E>
  /** Waits for the outcome. Who no longer waits doesn't stop the work. */
  readonly run: <A, E>(operation: Effect.Effect<A, E, R>) => Effect.Effect<A, E>
  readonly bind: <Args extends ReadonlyArray<unknown>, A>(fn: (...args: Args) => A) => (...args: Args) => A
}

export const make = <R = never>(): Effect.Effect<Bridge<R>, never, R> =>
  Effect.contextWith((services: Context.Context<R>) => {
    const captured = captureSync()
    const start = <A>(work: () => A) => WorkspaceContext.restore(captured.workspace, work)
    const fork = <A, E>(operation: Effect.Effect<A, E, R>) =>
      start(() => Effect.runForkWith(services)(attachWith(operation, captured)))
    return Effect.succeed<Bridge<R>>({
      promise: (operation) => start(() => Effect.runPromiseWith(services)(attachWith(operation, captured))),
      fork,
      run: (operation) => Effect.suspend(() => Fiber.join(fork(operation))),
      bind:
        (fn) =>
        (...args) =>
          start(() =>
            Effect.runSyncWith(services)(
              attachWith(
                Effect.sync(() => fn(...args)),
                captured,
              ),
            ),
          ),
    })
  })

/** Calls the function in the caller's context. A rejection is the operation's failure. */
export const fromPromise = <A>(fn: () => Promise<A>): Effect.Effect<A, unknown> =>
  Effect.flatMap(make(), ({ bind }) => Effect.mapError(Effect.tryPromise(bind(fn)), ({ cause }) => cause))
