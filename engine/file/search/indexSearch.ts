/*
 * Answers searches from a native index of the location's folder. The index is made once, when the
 * search is set up, and belongs to the surrounding scope, which destroys it at its end. A search
 * is one synchronous call into the library, whose `Answer` goes through `valueOf` before its items
 * are turned into entries or matches. An answer that isn't ok ends there as a defect, not as a
 * typed error.
 */
import { Effect } from "effect"
import { sep } from "node:path"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import * as Location from "../../foundation/event/Location.ts"
import type { Entry, FindInput, GlobInput, GrepInput, Match } from "../FileSystemMatch.ts"
import type { Answer, FileIndex, IndexedLine, IndexedPath, IndexLibrary, Scored } from "./FileIndex.ts"

const GREP_BUDGET_MS = 1500
const MAX_LINE_LENGTH = 2000
/** Nobody types more. The index would take seconds for thousands of letters, and the engine with it. */
const MAX_QUERY_LENGTH = 200

const forward = (path: string) => path.replaceAll("\\", "/")
const withoutEnd = (path: string) => forward(path).replace(/\/$/, "")

const valueOf = <A>(answer: Answer<A>): Effect.Effect<A> =>
  answer.ok ? Effect.succeed(answer.value) : Effect.die(new Error(answer.error))

const matchOf = ({ relativePath, lineNumber, byteOffset, lineContent, matchRanges }: IndexedLine): Match => {
  // The ranges count bytes, while a string counts UTF-16 units. In `é=1` the digit is at byte 3
  // but at index 2 of the string, so the text is cut from the buffer.
  const bytes = Buffer.from(lineContent)
  return {
    entry: { path: forward(relativePath), type: "file" },
    line: lineNumber,
    offset: byteOffset,
    text: lineContent.length > MAX_LINE_LENGTH ? `${lineContent.slice(0, MAX_LINE_LENGTH)}...` : lineContent,
    submatches: matchRanges.map(([start, end]) => ({ text: bytes.toString("utf8", start, end), start, end })),
  }
}

const entryOf = (type: Entry["type"], path: string): Entry => ({ path: path + (type === "directory" ? sep : ""), type })

/** The best first, of equal ones the shortest. */
const ranked = <Item>({ items, scores }: Scored<Item>, read: (item: Item) => readonly [Entry["type"], IndexedPath]) =>
  items
    .map((item, place) => {
      // Scores belong to items by position alone, so they are joined here, before anything is
      // filtered or sorted. An item without a score counts as 0.
      const [type, { relativePath }] = read(item)
      return { type, path: withoutEnd(relativePath), score: scores[place]?.total ?? 0 }
    })
    // The folder itself is among its folders.
    .filter(({ path }) => path !== "")
    .toSorted((a, b) => b.score - a.score || a.path.length - b.path.length)
    .map(({ type, path }) => entryOf(type, path))

const searches = (index: FileIndex) => ({
  find: ({ query, type, limit: pageSize = 50 }: FindInput) => {
    // The cut may fall within a surrogate pair, so `toWellFormed` comes after it and replaces the
    // half that is left.
    const text = query.trim().slice(0, MAX_QUERY_LENGTH).toWellFormed()
    const page = { pageIndex: 0, pageSize }
    if (type === undefined)
      return Effect.map(valueOf(index.mixedSearch(text, page)), (found) => ranked(found, (it) => [it.type, it.item]))
    const answer = type === "file" ? index.fileSearch(text, page) : index.directorySearch(text, page)
    return Effect.map(valueOf(answer), (found) => ranked(found, (item) => [type, item]))
  },
  glob: ({ pattern, path, limit }: GlobInput) => {
    const query = path ? `${withoutEnd(path)}/${pattern}` : pattern
    const answer = index.glob(query, { pageIndex: 0, ...(limit && { pageSize: limit }) })
    return Effect.map(valueOf(answer), ({ items }) => items.map((item) => entryOf("file", forward(item.relativePath))))
  },
  grep: Effect.fnUntraced(function* ({ pattern, path, include, limit }: GrepInput) {
    const query = [...(path ? [`${withoutEnd(path)}/**`] : []), ...(include ? [include] : []), pattern].join(" ")
    const options = { mode: "regex", timeBudgetMs: GREP_BUDGET_MS, ...(limit && { pageSize: limit }) } as const
    const { items, regexFallbackError: refusal } = yield* valueOf(index.grep(query, options))
    // It would go on with the expression as plain text.
    if (refusal) return yield* Effect.die(new Error(refusal))
    // It always gives all lines of a file.
    return items.slice(0, limit).map(matchOf)
  }),
})

const nothing = { find: () => Effect.succeed([]), glob: () => Effect.succeed([]), grep: () => Effect.succeed([]) }

/** Where no index can be made, every search finds nothing. */
export const makeIndexSearch = Effect.fnUntraced(function* (library: IndexLibrary) {
  const { directory: basePath } = yield* Location.Service
  const options = { basePath, aiMode: true, disableMmapCache: true, disableContentIndexing: true }
  // Creation can throw or answer with an error. Both end up as a failure of this effect, so one
  // handler below serves for both.
  const create = Effect.flatMap(Effect.try({ try: () => library.create(options), catch: errorMessage }), (answer) =>
    answer.ok ? Effect.succeed(answer.value) : Effect.fail(answer.error),
  )
  // Whatever `destroy` throws is dropped, so that closing the scope goes on.
  const destroy = (index: FileIndex) => Effect.ignore(Effect.try(() => index.destroy()))
  // The handler covers creation alone. What goes wrong in a later search doesn't pass through it.
  return yield* Effect.acquireRelease(create, destroy).pipe(
    Effect.map(searches),
    Effect.catch((error) => Effect.as(Effect.logWarning("failed to initialize fff", { error }), nothing)),
  )
})
