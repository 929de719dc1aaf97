import { createHash } from "node:crypto"
import { readFile } from "node:fs/promises"
import { join, resolve } from "node:path"
import { mapFiles } from "./mapFiles.ts"
import { filesOf } from "./walkTree.ts"

/** The digest of a Python interpreter covers path and content of each file. */

/** Stands at the top of an interpreter's folder and may hold the digest itself, so it isn't part of it. */
export const INTEGRITY_FILE = ".vantelo-runtime.json"

const isLeftOut = (path: string) => path === INTEGRITY_FILE || /(^|\/)\.DS_Store$/.test(path)

// English keeps the common order of Unicode. Without a name the machine's own language would decide, and a digest made
// here would be wrong in Denmark, where "aa" comes last.
const { compare } = new Intl.Collator("en")

export const directoryDigest = async (root: string): Promise<string> => {
  const files = await filesOf(root, { title: "Python runtime tree" })
  const paths = files.filter((path) => !isLeftOut(path)).sort(compare)
  const digests = await mapFiles(paths, async (path) =>
    createHash("sha256")
      .update(await readFile(join(root, path)))
      .digest("hex"),
  )
  const digest = createHash("sha256")
  paths.forEach((path, index) => digest.update(`${path}\0${digests[index]}\0`))
  return digest.digest("hex")
}

export const computePythonRuntimeTreeSha256 = (runtimeRoot: string): Promise<string> =>
  directoryDigest(resolve(runtimeRoot))
