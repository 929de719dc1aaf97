import type { AsyncSubscription, BackendType, Options, SubscribeCallback } from "@parcel/watcher"
import { Effect } from "effect"

/** The operating system's own notifications of changes to files. */
export interface NativeWatcher {
  readonly subscribe: (
    directory: string,
    callback: SubscribeCallback,
    options: Options,
  ) => Promise<Pick<AsyncSubscription, "unsubscribe">>
}

const backends: Partial<Record<NodeJS.Platform, BackendType>> = {
  win32: "windows",
  darwin: "fs-events",
  linux: "inotify",
}

export const getBackend = (platform = process.platform): BackendType | undefined => backends[platform]

let loading: Promise<NativeWatcher | undefined> | undefined

const load = (): Promise<NativeWatcher | undefined> =>
  import("@parcel/watcher").then(
    (module) => module.default,
    () => undefined,
  )

/** Nothing where it has no build for the machine. Nobody tries again. */
export const nativeWatcher = Effect.promise(() => (loading ??= load()))
