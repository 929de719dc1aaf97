/** Runs operations on the engine's services from code outside effects, in the instance and workspace of the caller. */
import { type Effect, type Layer, ManagedRuntime } from "effect"
import * as ContextBridge from "../foundation/instance/ContextBridge.ts"
import { memoMap } from "../foundation/service/memoMap.ts"
import { AppLayer } from "./AppLayer.ts"

/** What operations can ask for. */
export type AppServices = Layer.Success<typeof AppLayer>

const runtime = ManagedRuntime.make(AppLayer, { memoMap })

type Operation<A, E> = Effect.Effect<A, E, AppServices>

export const AppRuntime = {
  runSync: <A, E>(operation: Operation<A, E>) => runtime.runSync(ContextBridge.attach(operation)),
  runPromise: <A, E>(operation: Operation<A, E>, options?: Effect.RunOptions) =>
    runtime.runPromise(ContextBridge.attach(operation), options),
  runPromiseExit: <A, E>(operation: Operation<A, E>, options?: Effect.RunOptions) =>
    runtime.runPromiseExit(ContextBridge.attach(operation), options),
  runFork: <A, E>(operation: Operation<A, E>) => runtime.runFork(ContextBridge.attach(operation)),
  runCallback: <A, E>(operation: Operation<A, E>) => runtime.runCallback(ContextBridge.attach(operation)),
  dispose: () => runtime.dispose(),
}
