import type { BackendType, SubscribeCallback } from "@parcel/watcher"
import { Effect } from "effect"
import type { NativeWatcher } from "./nativeWatcher.ts"

export const SUBSCRIBE_TIMEOUT_MS = 10_000

export interface Subscription {
  readonly directory: string
  readonly ignore: ReadonlyArray<string>
  readonly backend: BackendType
  readonly onChange: SubscribeCallback
}

type Running = Awaited<ReturnType<NativeWatcher["subscribe"]>>

const end = (running: Running) => Effect.ignore(Effect.tryPromise(async () => running.unsubscribe()))

/** Lasts as long as the scope. One that can't begin in time is given up, and ended should it begin after all. */
export const subscribeToChanges = (native: NativeWatcher, subscription: Subscription) => {
  const { directory, ignore, backend, onChange } = subscription
  return Effect.uninterruptibleMask((restore) => {
    const pending = native.subscribe(directory, onChange, { ignore: [...ignore], backend })
    const giveUp = Effect.sync(() => void pending.then((late) => late.unsubscribe()).catch(() => undefined))
    return restore(
      Effect.timeout(
        Effect.tryPromise(() => pending),
        SUBSCRIBE_TIMEOUT_MS,
      ),
    ).pipe(
      Effect.onError(() => giveUp),
      Effect.flatMap((running) => Effect.addFinalizer(() => end(running))),
    )
  }).pipe(Effect.catchCause((cause) => Effect.logError("failed to subscribe", { directory }, cause)))
}
