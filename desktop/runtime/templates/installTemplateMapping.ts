import { randomUUID } from "node:crypto"
import { createReadStream } from "node:fs"
import { link, lstat, mkdir, readFile, rm, writeFile } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { abandonedIn } from "../../files/abandonedFiles.ts"
import { sha256OfFile } from "../../files/sha256.ts"

/** A file that a project is to get: the copy of another one, or a text. */
export type InstallationEntry = { readonly destination: string } & (
  | { readonly source: string }
  | { readonly text: string }
)

/**
 * Gives a project new files: all of them or, after a failure, none. Files that are there already and say the same are left
 * alone, and nothing is ever replaced.
 */
export const installTemplateMapping = async (entries: readonly InstallationEntry[]): Promise<void> => {
  const reusable = await reusableDestinations(entries)
  const created: string[] = []
  await removeAbandonedDrafts(entries)
  try {
    for (const entry of entries.filter(({ destination }) => !reusable.has(destination))) {
      await create(entry)
      created.push(entry.destination)
    }
  } catch (cause) {
    for (const path of created.toReversed()) await rm(path, { force: true })
    throw new Error("Template installation could not be completed", { cause })
  }
}

const OWN_DRAFT = `.template-${process.pid}-`

/** Those of ended processes. */
const removeAbandonedDrafts = async (entries: readonly InstallationEntry[]) => {
  const folders = new Set(entries.map(({ destination }) => dirname(destination)))
  const drafts = [...folders].flatMap(abandonedIn).filter((path) => !basename(path).startsWith(OWN_DRAFT))
  await Promise.all(drafts.map((path) => rm(path, { force: true })))
}

const reusableDestinations = async (entries: readonly InstallationEntry[]): Promise<ReadonlySet<string>> => {
  const seen = new Set<string>()
  const reusable = new Set<string>()
  for (const entry of entries) {
    const { destination } = entry
    if (seen.has(destination)) {
      throw new Error(`Template installation maps more than one file to: ${destination}`)
    }
    seen.add(destination)
    const existing = await statIfThere(destination)
    if (!existing) continue
    if (!existing.isFile() || !(await sameInstalledContent(entry, existing.size))) {
      throw new Error(`Template installation destination already exists: ${destination}`)
    }
    reusable.add(destination)
  }
  return reusable
}

const sameInstalledContent = async (entry: InstallationEntry, size: number): Promise<boolean> => {
  if ("text" in entry) return (await readFile(entry.destination, "utf8")) === entry.text
  if ((await lstat(entry.source)).size !== size) return false
  const [wanted, present] = await Promise.all([entry.source, entry.destination].map(sha256OfFile))
  return wanted === present
}

/** The file appears whole: half a file, left by a process that was ended, would stand in the way of every later try. */
const create = async (entry: InstallationEntry): Promise<void> => {
  const folder = dirname(entry.destination)
  await mkdir(folder, { recursive: true })
  const temporary = join(folder, `${OWN_DRAFT}${randomUUID()}.tmp`)
  try {
    await write(entry, temporary)
    // Unlike a rename, a link never replaces a file.
    await link(temporary, entry.destination)
  } finally {
    await rm(temporary, { force: true })
  }
}

const write = (entry: InstallationEntry, path: string): Promise<void> => {
  const content = "text" in entry ? entry.text : createReadStream(entry.source)
  return writeFile(path, content, { flag: "wx", flush: true })
}

const statIfThere = async (path: string) => {
  try {
    return await lstat(path)
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code === "ENOENT") return undefined
    throw failure
  }
}
