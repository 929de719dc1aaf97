import * as KeyedMutex from "../foundation/lock/KeyedMutex.ts"

/** Whoever changes a file for an agent holds its place on the disk, without links. There is one table for the whole process. */
export const fileLocks = KeyedMutex.makeUnsafe()
