import { lstatSync, readdirSync, readFileSync, rmSync } from "node:fs"
import { join } from "node:path"
import { isRecord } from "../../files/isRecord.ts"

export const EMPTY_STORE_MAX_BYTES = 128
export const DRAFT_RETENTION_MS = 30 * 24 * 60 * 60 * 1000
export const DRAFT_KEEP_RECENT = 100

export type StoreKind = "draft" | "workspace"

const kinds: readonly (readonly [StoreKind, RegExp])[] = [
  ["draft", /^tessaret\.draft\..+\.dat$/],
  ["workspace", /^tessaret\.workspace\..+\.dat$/],
]

/** What a store was made for. Only those of a kind are ever tidied away. */
export const storeKind = (name: string): StoreKind | undefined => kinds.find(([, form]) => form.test(name))?.[0]

interface StoreFile {
  readonly name: string
  readonly kind: StoreKind
  readonly modified: number
  readonly empty: boolean
}

export interface StoreCleanup {
  /** How many files there were to look at. */
  readonly scanned: number
  /** The names of those that were removed. */
  readonly deleted: readonly string[]
}

/** Removes the stores of drafts and workspaces that hold nothing, and drafts that nobody will come back to. */
export const cleanupStoreFiles = async (userDataPath: string, now = Date.now()): Promise<StoreCleanup> => {
  const files = namesIn(userDataPath).flatMap((name) => inspectStoreFile(userDataPath, name) ?? [])
  const deleted = staleStores(files, now).map(({ name }) => name)
  for (const name of deleted) rmSync(join(userDataPath, name), { force: true })
  return { scanned: files.length, deleted }
}

const staleStores = (files: readonly StoreFile[], now: number): readonly StoreFile[] => {
  const drafts = files
    .filter(({ kind, empty }) => kind === "draft" && !empty)
    .toSorted((one, other) => other.modified - one.modified)
  const old = new Set([
    ...drafts.slice(DRAFT_KEEP_RECENT),
    ...drafts.filter(({ modified }) => now - modified > DRAFT_RETENTION_MS),
  ])
  return files.filter((file) => file.empty || old.has(file))
}

/**
 * Answers whether it removed the file. It looks and removes without a pause between, in which a window could write to
 * the store.
 */
export const deleteStoreFileIfEmpty = async (userDataPath: string, name: string): Promise<boolean> => {
  if (!inspectStoreFile(userDataPath, name)?.empty) return false
  rmSync(join(userDataPath, name), { force: true })
  return true
}

const namesIn = (folder: string): readonly string[] => {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/** Undefined for whatever is no store of a kind. */
const inspectStoreFile = (folder: string, name: string): StoreFile | undefined => {
  const kind = storeKind(name)
  const path = join(folder, name)
  const facts = kind && lstatSync(path, { throwIfNoEntry: false })
  if (!kind || !facts?.isFile()) return undefined
  return { name, kind, modified: facts.mtimeMs, empty: isEmptyStore(path, facts.size) }
}

/** Whether a store of this many bytes holds white space or an object without keys. One that can't be read doesn't. */
export const isEmptyStore = (file: string, size: number): boolean => {
  if (size > EMPTY_STORE_MAX_BYTES) return false
  try {
    const text = readFileSync(file, "utf8").trim()
    return text === "" || isEmptyObject(JSON.parse(text))
  } catch {
    return false
  }
}

const isEmptyObject = (value: unknown) => isRecord(value) && Object.keys(value).length === 0
