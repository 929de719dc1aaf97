import { mkdirSync, renameSync } from "node:fs"
import { dirname } from "node:path"
import { isRecord } from "../../files/isRecord.ts"
import { readIfThere } from "../../files/readIfThere.ts"
import { jsonText, replaceFile } from "../../files/replaceFile.ts"

/**
 * Named values in a JSON file. Every call reads the file anew and every change replaces it whole, in one step: so nothing
 * is lost when several windows write to a store, or when the process is killed while it writes.
 */
export class SettingsStore {
  readonly #path: string

  constructor(path: string) {
    this.#path = path
  }

  get(key: string): unknown {
    return this.#read().values.get(key)
  }

  has(key: string): boolean {
    return this.#read().values.has(key)
  }

  keys(): readonly string[] {
    return [...this.#read().values.keys()]
  }

  set(key: string, value: unknown): void {
    this.#change((values) => values.set(key, value))
  }

  delete(key: string): void {
    this.#change((values) => values.delete(key))
  }

  clear(): void {
    this.#change((values) => values.clear())
  }

  #change(change: (values: Map<string, unknown>) => void): void {
    const { values, damaged } = this.#read()
    change(values)
    mkdirSync(dirname(this.#path), { recursive: true, mode: 0o700 })
    if (damaged) renameSync(this.#path, `${this.#path}.damaged`)
    replaceFile(this.#path, jsonText(Object.fromEntries(values)))
  }

  /** A damaged file counts as empty, or the application could never start again. The first change keeps it beside. */
  #read(): { readonly values: Map<string, unknown>; readonly damaged: boolean } {
    const document = parse(readIfThere(this.#path) ?? "")
    return { values: new Map(Object.entries(document ?? {})), damaged: document === undefined }
  }
}

/** Undefined for anything but an object. Some editors put a mark in front of what they save. */
const parse = (written: string): object | undefined => {
  const text = written.replace(/^\uFEFF/, "")
  if (text.trim() === "") return {}
  try {
    const document: unknown = JSON.parse(text)
    return isRecord(document) ? document : undefined
  } catch {
    return undefined
  }
}
