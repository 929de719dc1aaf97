/** The files that a server has been shown. It goes by these texts alone, so they follow the disk. */
import { readFile, stat } from "node:fs/promises"
import * as Filesystem from "../../foundation/filesystem/Filesystem.ts"
import { fileUri } from "./fileUri.ts"
import { languageIdOf } from "./languageIdOf.ts"

export const FILE_CHANGE_CREATED = 1
export const FILE_CHANGE_CHANGED = 2
const FILE_CHANGE_DELETED = 3
/** Of the ways to tell a change, the one that names the part that it replaces. */
export const TEXT_DOCUMENT_SYNC_INCREMENTAL = 2

interface Document {
  readonly version: number
  readonly text: string
  /** Changes with the file. */
  readonly stamp: string
}

export const endPosition = (text: string) => {
  const lines = text.split(/\r\n|\r|\n/)
  return { line: lines.length - 1, character: lines.at(-1)?.length ?? 0 }
}

export interface Options {
  readonly notify: (method: string, params: object) => Promise<void>
  /** The way in which the server wants to hear of changes. */
  readonly syncKind: () => number | undefined
  readonly onOpen: (path: string) => void
  /** The server is about to hear of another text. */
  readonly onChange: (path: string) => void
  readonly onClose: (path: string) => void
}

/** In bytes. No person wrote a longer one, and the engine would stand still while it tells of it. */
const longestFile = 5_000_000

const read = async (path: string) => {
  const { mtimeMs, size, ino } = await stat(path)
  if (size > longestFile) throw new Error(`The file is too long for a language server: ${path}`)
  return { text: await readFile(path, "utf8"), stamp: `${mtimeMs} ${size} ${ino}` }
}

const stampOf = async (path: string) => {
  const status = await Filesystem.statAsync(path)
  return status && `${status.mtimeMs} ${status.size} ${status.ino}`
}

export class Documents {
  readonly #files = new Map<string, Document>()
  readonly #options: Options
  /** The one that was shown last, or is about to be. */
  newest: string | undefined
  /** The server must hear of one change after the other. */
  #last: Promise<unknown> = Promise.resolve()

  constructor(options: Options) {
    this.#options = options
  }

  /** Shows the file as it is now, and what has become of the others. Gives the version that the server knows then. */
  open(path: string): Promise<number> {
    this.newest = path
    const opened = this.#last.then(async () => {
      await Promise.all(this.others(path).map((other) => this.#follow(other)))
      return this.#show(path)
    })
    this.#last = opened.catch(() => {})
    return opened
  }

  #tell(path: string, type: number): Promise<void> {
    return this.#options.notify("workspace/didChangeWatchedFiles", { changes: [{ uri: fileUri(path), type }] })
  }

  async #show(path: string): Promise<number> {
    const now = await read(path).catch(async (error: unknown) => {
      if (this.#files.has(path)) await this.#close(path)
      throw error
    })
    const before = this.#files.get(path)
    return before ? this.#change(path, before, now) : this.#open(path, now)
  }

  async #open(path: string, now: Omit<Document, "version">): Promise<number> {
    const { notify, onOpen } = this.#options
    await this.#tell(path, FILE_CHANGE_CREATED)
    onOpen(path)
    const textDocument = { uri: fileUri(path), languageId: languageIdOf(path), version: 0, text: now.text }
    await notify("textDocument/didOpen", { textDocument })
    this.#files.set(path, { ...now, version: 0 })
    return 0
  }

  async #change(path: string, before: Document, now: Omit<Document, "version">): Promise<number> {
    const { notify, syncKind, onChange } = this.#options
    await this.#tell(path, FILE_CHANGE_CHANGED)
    const version = before.version + 1
    this.#files.delete(path)
    this.#files.set(path, { ...now, version })
    if (before.text !== now.text) onChange(path)
    const range = { start: { line: 0, character: 0 }, end: endPosition(before.text) }
    const change = syncKind() === TEXT_DOCUMENT_SYNC_INCREMENTAL ? { range, text: now.text } : { text: now.text }
    await notify("textDocument/didChange", {
      textDocument: { uri: fileUri(path), version },
      contentChanges: [change],
    })
    return version
  }

  async #close(path: string): Promise<void> {
    this.#files.delete(path)
    this.#options.onClose(path)
    await this.#options.notify("textDocument/didClose", { textDocument: { uri: fileUri(path) } })
    await this.#tell(path, FILE_CHANGE_DELETED)
  }

  /** A command may have changed or deleted a file since the server was shown it. */
  async #follow(path: string): Promise<void> {
    const stamp = await stampOf(path).catch(() => undefined)
    if (stamp === this.#files.get(path)?.stamp) return
    await this.#show(path).catch(() => {})
  }

  /** All that the server has been shown besides this one, the last one first. */
  others(path: string): ReadonlyArray<string> {
    return [...this.#files.keys()].filter((other) => other !== path).toReversed()
  }

  versionOf(path: string): number | undefined {
    return this.#files.get(path)?.version
  }
}
