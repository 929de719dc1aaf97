/**
 * Tells of changes to the files of a location, as the operating system reports them. Of a git repository's own directory
 * only HEAD is followed: it tells which branch is checked out. The service has no operations; it works while it is there.
 */
import type { SubscribeCallback } from "@parcel/watcher"
import { Context, Effect, FiberSet, Layer } from "effect"
import { isAbsolute, relative } from "node:path"
import { Flag } from "../../foundation/environment/Flag.ts"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import * as Location from "../../foundation/event/Location.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import * as GitV2 from "../../git/GitV2.ts"
import * as FileEvent from "../FileEvent.ts"
import * as LocationConfig from "../LocationConfig.ts"
import * as Ignore from "./Ignore.ts"
import { getBackend, nativeWatcher } from "./nativeWatcher.ts"
import * as Protected from "./Protected.ts"
import { subscribeToChanges } from "./subscribeToChanges.ts"

export interface Interface {}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/FileWatcher") {}

export const hasNativeBinding = () => Effect.map(nativeWatcher, (native) => native !== undefined)

const events = { create: "add", update: "change", delete: "unlink" } as const

/** The protected folders that lie inside a directory. */
export const protecteds = (directory: string): ReadonlyArray<string> =>
  Protected.paths().filter((folder) => {
    const path = relative(directory, folder)
    return path !== "" && !path.startsWith("..") && !isAbsolute(path)
  })

/** Nobody waits for these: changes come in thousands, and from outside any task. */
const announcer = Effect.gen(function* () {
  const { publish } = yield* EventV2.Service
  const start = yield* FiberSet.makeRuntime<Location.Service>()
  const announce: SubscribeCallback = (error, updates) => {
    if (error) return
    for (const { path: file, type } of updates) {
      const event = events[type]
      if (event) start(publish(FileEvent.Updated, { file, event }))
    }
  }
  return announce
})

/** Where HEAD lies and what lies beside it, unless the user wants to hear nothing of git. */
const gitDirectory = Effect.fnUntraced(function* (directory: string, ignored: ReadonlyArray<string>) {
  const files = yield* FSUtil.Service
  const found = (yield* (yield* GitV2.Service).repo.discover(directory))?.gitDirectory
  if (found === undefined) return undefined
  const real = yield* Effect.orElseSucceed(files.realPath(found), () => found)
  if ([".git", found, real].some((name) => ignored.includes(name))) return undefined
  const names = yield* Effect.orElseSucceed(files.readDirectory(real), () => [])
  return { directory: real, ignore: names.filter((name) => name !== "HEAD") }
})

const watch = Effect.gen(function* () {
  const location = yield* Location.Service
  const { directory, vcs } = location
  const { platform } = process
  if (yield* Flag.TESSARET_EXPERIMENTAL_DISABLE_FILEWATCHER) return
  const backend = getBackend(platform)
  if (!backend) return yield* Effect.logError("watcher backend not supported", { directory, platform })
  const native = yield* nativeWatcher
  if (!native) return
  yield* Effect.logInfo("watcher backend", { directory, platform, backend })

  const onChange = yield* announcer
  const subscribe = (place: { readonly directory: string; readonly ignore: ReadonlyArray<string> }) =>
    Effect.forkScoped(subscribeToChanges(native, { ...place, backend, onChange }))

  const ignored = (yield* LocationConfig.use.get(location)).watcher?.ignore ?? []
  if (vcs && (yield* Flag.TESSARET_EXPERIMENTAL_FILEWATCHER))
    yield* subscribe({ directory, ignore: [...Ignore.PATTERNS, ...ignored, ...protecteds(directory)] })
  const git = vcs?.type === "git" ? yield* gitDirectory(directory, ignored) : undefined
  if (git) yield* subscribe(git)
})

/** Whatever goes wrong, the location's other services are there. */
export const layer = Layer.effect(
  Service,
  watch.pipe(
    Effect.catchCause((cause) => Effect.logError("failed to init watcher service", cause)),
    Effect.as(Service.of({})),
  ),
)

export const node = makeLocationNode({
  service: Service,
  layer,
  deps: [FSUtil.node, Location.node, LocationConfig.node, GitV2.node, EventV2.node],
})
