import { type Context, type Effect, Layer, ManagedRuntime } from "effect"
import { memoMap } from "./service/memoMap.ts"
import * as Observability from "./log/Observability.ts"

/**
 * Runs the operations of one service from code outside effects. Nothing is built before the first call; from then on the
 * service lives as long as the process, shared with every other runtime.
 */
export const makeRuntime = <Id, Shape, E>(service: Context.Service<Id, Shape>, layer: Layer.Layer<Id, E>) => {
  type Use<A, E2> = (service: Shape) => Effect.Effect<A, E2, Id>
  let built: ManagedRuntime.ManagedRuntime<Id, E> | undefined
  const runtime = () => (built ??= ManagedRuntime.make(Layer.provideMerge(layer, Observability.layer), { memoMap }))
  return {
    runSync: <A, E2>(use: Use<A, E2>) => runtime().runSync(service.use(use)),
    runPromise: <A, E2>(use: Use<A, E2>, options?: Effect.RunOptions) =>
      runtime().runPromise(service.use(use), options),
    runPromiseExit: <A, E2>(use: Use<A, E2>, options?: Effect.RunOptions) =>
      runtime().runPromiseExit(service.use(use), options),
    runFork: <A, E2>(use: Use<A, E2>) => runtime().runFork(service.use(use)),
    runCallback: <A, E2>(use: Use<A, E2>) => runtime().runCallback(service.use(use)),
  }
}
