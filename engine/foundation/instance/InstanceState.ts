/**
 * What a service keeps for each directory: built on first use, released when the directory's instance is disposed.
 *
 *     const state = yield* InstanceState.make((instance) => loadRules(instance.directory))
 *     const rules = yield* InstanceState.get(state)
 */
import { Context, Effect, Predicate, References, ScopedCache, type Scope, Tracer } from "effect"
import { InstanceRef, type InstanceContext, WorkspaceRef } from "./InstanceRef.ts"
import { type Options, registerDisposer } from "./instanceRegistry.ts"
import { WorkspaceContext } from "./WorkspaceContext.ts"

const TypeId = "~tessaret/InstanceState"

export interface InstanceState<A, E = never> {
  readonly [TypeId]: typeof TypeId
  readonly cells: ScopedCache.ScopedCache<string, A, E>
}

export const context: Effect.Effect<InstanceContext> = Effect.filterOrElse(InstanceRef, Predicate.isNotUndefined, () =>
  Effect.die(new Error("InstanceRef not provided")),
)

export const directory: Effect.Effect<string> = Effect.map(context, (instance) => instance.directory)

export const workspaceID: Effect.Effect<string | undefined> = Effect.map(
  WorkspaceRef,
  (workspace) => workspace ?? WorkspaceContext.workspaceID,
)

const leaveRequest = Context.omit(InstanceRef, WorkspaceRef, Tracer.ParentSpan)

/** The request that happens to build a service has a directory, a workspace and a span that later ones don't share. */
export const outsideRequest = <A, E, R>(effect: Effect.Effect<A, E, R>): Effect.Effect<A, E, R> =>
  Effect.updateContext(effect, (services: Context.Context<R>) => leaveRequest(services) as Context.Context<R>)

/** Otherwise the state would keep the call that happened to build it, with all that it worked on. */
const leaveCall = Context.omit(References.CurrentStackFrame)

const outsideCall = <A, E, R>(effect: Effect.Effect<A, E, R>): Effect.Effect<A, E, R> =>
  Effect.updateContext(effect, (services: Context.Context<R>) => leaveCall(services) as Context.Context<R>)

/**
 * The state lives as long as the scope, usually the one in which a service is built. What `init` acquires belongs to the
 * directory's cell. A failure is kept like a value, until the cell is invalidated or its instance disposed.
 */
export const make = <A, E, R>(
  init: (instance: InstanceContext) => Effect.Effect<A, E, R | Scope.Scope>,
  options?: Options,
): Effect.Effect<InstanceState<A, E>, never, R | Scope.Scope> =>
  outsideRequest(
    Effect.gen(function* () {
      const cells = yield* ScopedCache.make<string, A, E, R>({
        capacity: Infinity,
        lookup: () => outsideCall(Effect.flatMap(context, init)),
      })
      const services = yield* Effect.context<never>()
      const unregister = registerDisposer(
        (directory) => Effect.runPromiseWith(services)(ScopedCache.invalidate(cells, directory)),
        options,
      )
      yield* Effect.addFinalizer(() => Effect.sync(unregister))
      return { [TypeId]: TypeId, cells }
    }),
  )

export const get = <A, E>(state: InstanceState<A, E>): Effect.Effect<A, E> =>
  Effect.flatMap(directory, (key) => ScopedCache.get(state.cells, key))

export const use = <A, E, B>(state: InstanceState<A, E>, select: (value: A) => B): Effect.Effect<B, E> =>
  Effect.map(get(state), select)

export const useEffect = <A, E, B, E2, R>(
  state: InstanceState<A, E>,
  select: (value: A) => Effect.Effect<B, E2, R>,
): Effect.Effect<B, E | E2, R> => Effect.flatMap(get(state), select)

/** True from the moment when a first reader began to build the cell. */
export const has = <A, E>(state: InstanceState<A, E>): Effect.Effect<boolean> =>
  Effect.flatMap(directory, (key) => ScopedCache.has(state.cells, key))

/** Releases the cell; the next reader builds it again. */
export const invalidate = <A, E>(state: InstanceState<A, E>): Effect.Effect<void> =>
  Effect.flatMap(directory, (key) => ScopedCache.invalidate(state.cells, key))
