/** Open directories, for code outside effects. */
import { Effect } from "effect"
import * as ContextBridge from "../foundation/instance/ContextBridge.ts"
import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"
import * as InstanceStore from "../project/InstanceStore.ts"
import { AppRuntime } from "./AppRuntime.ts"

const { load, dispose, disposeAll, reload } = InstanceStore.use

/**
 * Each call runs one operation of the store on the shared runtime, so a failure reaches the caller
 * as a rejected promise.
 */
export const InstanceRuntime = {
  load: (input: InstanceStore.LoadInput) => AppRuntime.runPromise(load(input)),
  disposeInstance: (instance: InstanceContext) => AppRuntime.runPromise(dispose(instance)),
  disposeAllInstances: () => AppRuntime.runPromise(disposeAll()),
  reloadInstance: (input: InstanceStore.LoadInput) => AppRuntime.runPromise(reload(input)),
}

/** Runs the callback in the instance of a directory, which is closed afterwards. */
export const bootstrap = async <A>(directory: string, callback: () => Promise<A>): Promise<A> => {
  // Stands before the try: if loading fails, there is no instance to close and the callback
  // doesn't run.
  const instance = await InstanceRuntime.load({ directory })
  try {
    // Without this await, the finally block would close the instance while the callback is still
    // running.
    return await Effect.runPromise(ContextBridge.attachWith(ContextBridge.fromPromise(callback), { instance }))
  } finally {
    // Also runs after a rejected callback. A failure to close replaces the callback's result or
    // error.
    await InstanceRuntime.disposeInstance(instance)
  }
}
