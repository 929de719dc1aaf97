import { randomUUID } from "node:crypto"
import { lstatSync } from "node:fs"
import { basename, dirname, join } from "node:path"
import { jsonText, replaceFile } from "../../files/replaceFile.ts"

/** Replaces a document of the confirmation UI, or creates it. The UI reads the old one or the new one, never a part. */
export const atomicWriteJson = (target: string, value: unknown): void => {
  if (lstatSync(target, { throwIfNoEntry: false })?.isFile() === false) {
    throw new Error("Confirmation artifact target must be a regular file")
  }
  replaceFile(target, jsonText(value), join(dirname(target), `.${basename(target)}.write-${randomUUID()}`))
}
