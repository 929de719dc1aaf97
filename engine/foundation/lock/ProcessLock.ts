/**
 * Locks between processes that hold for as long as their process lives: however it ends, the system gives them back at
 * once. SQLite takes them, on an empty file of their own.
 */
import { mkdirSync, rmSync, statSync } from "node:fs"
import { dirname } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { Effect, type Scope } from "effect"

const SQLITE_BUSY = 5

const isBusy = (cause: unknown) => (cause as { readonly errcode?: number }).errcode === SQLITE_BUSY

/** No later file at the path has the same one. */
const identityOf = (path: string) => {
  const found = statSync(path, { bigint: true, throwIfNoEntry: false })
  return found && `${found.ino} ${found.birthtimeNs}`
}

const take = (path: string): DatabaseSync | undefined => {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  // Only SQLite may open the file: any other handle that this process closes would give its lock back.
  if (!identityOf(path)) new DatabaseSync(path).close()
  const identity = identityOf(path)
  // The last holder may remove what is opened here. The next one locks another file then.
  const isStillThere = () => identity !== undefined && identity === identityOf(path)
  const file = new DatabaseSync(path)
  try {
    file.exec("BEGIN EXCLUSIVE")
    if (isStillThere()) return file
  } catch (cause) {
    if (!isBusy(cause) && isStillThere()) {
      file.close()
      throw cause
    }
  }
  file.close()
  return undefined
}

const giveBack = (path: string, file: DatabaseSync) => {
  try {
    rmSync(path, { force: true })
  } catch {
    // Windows keeps files that are open. The next holder takes the same one.
  }
  file.close()
}

/** Whether the lock could be had. It is given back with the scope. */
export const tryHold = (path: string): Effect.Effect<boolean, never, Scope.Scope> =>
  Effect.uninterruptible(
    Effect.suspend(() => {
      const file = take(path)
      if (!file) return Effect.succeed(false)
      return Effect.as(
        Effect.addFinalizer(() => Effect.sync(() => giveBack(path, file))),
        true,
      )
    }),
  )
