import { mkdirSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { temporaryFolder as emptyFolder } from "../../storage/testing/temporaryStorage.ts"

/** Relative paths with the content of the file there. */
export type Files = Readonly<Record<string, string | Uint8Array>>

export const writeFiles = (folder: string, files: Files) => {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), content)
  }
}

/** `using folder = temporaryFolder({ "a/b.txt": "text" })` */
export const temporaryFolder = (files: Files = {}) => {
  const folder = emptyFolder()
  writeFiles(folder.path, files)
  return folder
}
