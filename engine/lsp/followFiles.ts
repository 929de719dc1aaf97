/** Language servers leave it to their client to notice what commands and editors do to the files of a project. */
import { Effect } from "effect"
import * as Ignore from "../file/watcher/Ignore.ts"
import { getBackend, nativeWatcher } from "../file/watcher/nativeWatcher.ts"
import { subscribeToChanges } from "../file/watcher/subscribeToChanges.ts"
import { protecteds } from "../file/watcher/Watcher.ts"
import { Flag } from "../foundation/environment/Flag.ts"

const types = { create: 1, update: 2, delete: 3 } as const

/** As the protocol tells it. */
export interface FileChange {
  readonly path: string
  readonly type: 1 | 2 | 3
}

/** Lasts as long as the scope. Where files can't be watched, nothing is told. */
export const followFiles = Effect.fn("LSP.followFiles")(function* (
  directory: string,
  tell: (changes: ReadonlyArray<FileChange>) => void,
) {
  const backend = getBackend()
  const native = yield* nativeWatcher
  if (!backend || !native || (yield* Flag.TESSARET_EXPERIMENTAL_DISABLE_FILEWATCHER)) return
  yield* subscribeToChanges(native, {
    directory,
    backend,
    ignore: [...Ignore.PATTERNS, ...protecteds(directory)],
    onChange: (error, updates) => {
      if (!error) tell(updates.map(({ path, type }) => ({ path, type: types[type] })))
    },
  })
})
