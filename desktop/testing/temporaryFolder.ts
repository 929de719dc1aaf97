import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"

/** Relative paths with the content of the file there. */
export type Files = Readonly<Record<string, string | Uint8Array>>

export const writeFiles = (folder: string, files: Files) => {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), content)
  }
}

/** `using folder = temporaryFolder({ "a/b.txt": "text" })` */
export const temporaryFolder = (files: Files = {}, parent = tmpdir()) => {
  const path = realpathSync(mkdtempSync(join(parent, "vantelo-test-")))
  writeFiles(path, files)
  return { path, [Symbol.dispose]: () => rmSync(path, { recursive: true, force: true }) }
}
