import { randomUUID } from "node:crypto"
import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from "node:fs"
import { onceReleased } from "./onceReleased.ts"

/** The form of every JSON document in a project folder. */
export const jsonText = (document: unknown) => `${JSON.stringify(document, null, 2)}\n`

/**
 * Replaces a file in one step: whoever reads it, even after a power failure, finds the old content or the new one, whole.
 * The temporary file has to lie in the same folder and must not exist yet.
 */
export const replaceFile = (path: string, content: string, temporary?: string): void => {
  using replacement = prepareReplacement(path, content, temporary)
  replacement.putInPlace()
}

/** A written replacement, which takes no more room when it is put in place. Disposing of it deletes it if it wasn't. */
export interface Replacement extends Disposable {
  readonly putInPlace: () => void
}

export const prepareReplacement = (
  path: string,
  content: string | Uint8Array,
  temporary = `${path}.${process.pid}-${randomUUID()}.tmp`,
): Replacement => {
  const file = openSync(temporary, "wx")
  try {
    writeAndClose(file, content)
  } catch (failure) {
    removeQuietly(temporary)
    throw failure
  }
  return {
    putInPlace: () => {
      flush(temporary)
      onceReleased(() => renameSync(temporary, path))
    },
    [Symbol.dispose]: () => removeQuietly(temporary),
  }
}

const writeAndClose = (file: number, content: string | Uint8Array) => {
  try {
    writeFileSync(file, content)
  } finally {
    closeSync(file)
  }
}

const flush = (path: string) => {
  const file = onceReleased(() => openSync(path, "r+"))
  try {
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
}

const removeQuietly = (path: string) => {
  try {
    onceReleased(() => rmSync(path, { force: true }))
  } catch {
    // If a failure led here, it says more. Otherwise everything is done but this.
  }
}
