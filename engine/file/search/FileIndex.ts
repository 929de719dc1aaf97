/** The native index of a folder's files, kept up to date by itself, as far as searches use it. */
import { Effect } from "effect"

export type Answer<A> = { readonly ok: true; readonly value: A } | { readonly ok: false; readonly error: string }

interface Page {
  readonly pageIndex?: number
  readonly pageSize?: number
}

export interface IndexedPath {
  readonly relativePath: string
}

export interface IndexedLine extends IndexedPath {
  readonly lineNumber: number
  /** Of the line's beginning in the file. */
  readonly byteOffset: number
  readonly lineContent: string
  /** First byte and end of each match in the line. */
  readonly matchRanges: ReadonlyArray<readonly [start: number, end: number]>
}

export interface Scored<Item> {
  readonly items: ReadonlyArray<Item>
  readonly scores: ReadonlyArray<{ readonly total: number }>
}

export interface FileIndex {
  readonly glob: (pattern: string, page: Page) => Answer<Scored<IndexedPath>>
  readonly grep: (
    query: string,
    options: { readonly mode: "regex"; readonly pageSize?: number; readonly timeBudgetMs: number },
  ) => Answer<{ readonly items: ReadonlyArray<IndexedLine>; readonly regexFallbackError?: string }>
  readonly fileSearch: (query: string, page: Page) => Answer<Scored<IndexedPath>>
  readonly directorySearch: (query: string, page: Page) => Answer<Scored<IndexedPath>>
  readonly mixedSearch: (
    query: string,
    page: Page,
  ) => Answer<Scored<{ readonly type: "file" | "directory"; readonly item: IndexedPath }>>
  readonly destroy: () => void
}

export interface IndexLibrary {
  readonly isAvailable: () => boolean
  readonly create: (options: {
    readonly basePath: string
    readonly aiMode: boolean
    readonly disableMmapCache: boolean
    readonly disableContentIndexing: boolean
  }) => Answer<FileIndex>
}

/** An installation may lack it. */
const name: string = "@ff-labs/fff-node"

const load = async (): Promise<IndexLibrary | undefined> => {
  try {
    const { FileFinder } = (await import(name)) as { readonly FileFinder: IndexLibrary }
    return FileFinder.isAvailable() ? FileFinder : undefined
  } catch {
    return undefined
  }
}

let loading: Promise<IndexLibrary | undefined> | undefined

/** Nothing where it doesn't run. */
export const indexLibrary = Effect.promise(() => (loading ??= load()))
