import type { ProductDatabase } from "./ProductDatabase.ts"

/** Names what takes a change of files back, should the transaction fail later on. The last one named runs first. */
export type OnFailure = (undo: () => void) => void

/** Any result but a promise. */
export type Synchronous<Result> = Result extends PromiseLike<unknown> ? never : Result

/**
 * Runs `work` while no other process can write, and keeps either all of its rows or none.
 *
 * Everything in it is synchronous, file changes included, so that no other statement on the shared connection can slip
 * into the transaction. What takes long (reading and checking files, big copies) belongs before it.
 *
 * If files cannot be put back, that failure is thrown in place of the first one, or with `undoFailed` as message both.
 */
export const transaction = <Result>(
  database: ProductDatabase,
  work: (onFailure: OnFailure) => Synchronous<Result>,
  undoFailed?: string,
): Result => {
  const undoSteps: Array<() => void> = []
  database.exec("BEGIN IMMEDIATE")
  try {
    const result = requireSynchronous(work((undo) => undoSteps.push(undo)))
    database.exec("COMMIT")
    return result
  } catch (failure) {
    // Files go back while the lock is still ours: afterwards another process may have written them anew.
    const undoFailures = undoSteps.toReversed().flatMap(failureOf)
    rollBack(database)
    if (undoFailures.length === 0) throw failure
    throw undoFailed ? new AggregateError([failure, ...undoFailures], undoFailed) : undoFailures[0]
  }
}

/** Lets several queries see one state of the database, whatever other processes write meanwhile. */
export const readTogether = <Result>(database: ProductDatabase, read: () => Synchronous<Result>): Result => {
  database.exec("BEGIN")
  try {
    return requireSynchronous(read())
  } finally {
    database.exec("COMMIT")
  }
}

/** Catches the asynchronous function that the types let through. */
export const requireSynchronous = <Result>(result: Result): Result => {
  if (!(result instanceof Promise)) return result
  result.catch(() => {})
  throw new TypeError("A transaction cannot wait for a promise")
}

const failureOf = (step: () => void): unknown[] => {
  try {
    step()
    return []
  } catch (failure) {
    return [failure]
  }
}

// After some failures, such as a full disk, SQLite has rolled back by itself and finds nothing left to do.
const rollBack = (database: ProductDatabase) => failureOf(() => database.exec("ROLLBACK"))
