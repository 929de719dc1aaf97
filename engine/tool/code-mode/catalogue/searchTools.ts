/** Finds tools by words, for scripts whose catalogue doesn't show them all. */
import { Effect, Schema } from "effect"
import { inputProperties } from "./inputProperties.ts"
import { dottedName, signatureOf, type ToolDefinition, toolExpression } from "./ToolDefinition.ts"

const DEFAULT_LIMIT = 10

/** In letters. The engine itself compares each word with every tool. */
const LONGEST_QUERY = 500

const query = Schema.String.check(Schema.isMaxLength(LONGEST_QUERY))

const SearchInput = Schema.Struct({
  query: Schema.optionalKey(query.annotate({ description: "What the tool should do. Empty finds all." })),
  namespace: Schema.optionalKey(Schema.String.annotate({ description: "Only tools of this namespace." })),
  limit: Schema.optionalKey(Schema.Int.check(Schema.isGreaterThan(0))),
  offset: Schema.optionalKey(Schema.Int.check(Schema.isGreaterThanOrEqualTo(0))),
})

const SearchItem = Schema.Struct({ path: Schema.String, description: Schema.String, signature: Schema.String })

const count = Schema.Int.check(Schema.isGreaterThanOrEqualTo(0))

const SearchOutput = Schema.Struct({
  items: Schema.Array(SearchItem),
  remaining: count,
  next: Schema.NullOr(Schema.Struct({ offset: count })),
})

const schemaOf = (schema: Schema.Top) => {
  const { schema: root, definitions } = Schema.toJsonSchemaDocument(schema)
  return { ...root, $defs: definitions }
}

interface Entry {
  readonly tool: ToolDefinition
  readonly name: string
  readonly description: string
  readonly text: string
}

const entryOf = (tool: ToolDefinition): Entry => {
  const fields = inputProperties(tool.input).flatMap(({ name, description = "" }) => [name, description])
  return {
    tool,
    name: dottedName(tool).toLowerCase(),
    description: tool.description.toLowerCase(),
    text: [dottedName(tool), tool.description, ...fields].join(" ").toLowerCase(),
  }
}

/** Each word as it is, and without the ending of a plural. */
const termForms = (term: string): ReadonlyArray<string> =>
  /[^s]s$/.test(term) && term.length > 3 ? [term, term.slice(0, -1)] : [term]

const tokenize = (query: string): ReadonlyArray<ReadonlyArray<string>> =>
  [...new Set(query.toLowerCase().match(/[\p{L}\p{N}_]+/gu) ?? [])].map(termForms)

const tests: ReadonlyArray<readonly [points: number, passes: (entry: Entry, form: string) => boolean]> = [
  [20, ({ name }, form) => name === form || name.endsWith(`.${form}`)],
  [8, ({ name }, form) => name.includes(form)],
  [4, ({ description }, form) => description.includes(form)],
  [2, ({ text }, form) => text.includes(form)],
]

const scoreOf = (entry: Entry, terms: ReturnType<typeof tokenize>) =>
  terms
    .flatMap((forms) => tests.filter(([, passes]) => forms.some((form) => passes(entry, form))))
    .reduce((sum, [points]) => sum + points, 0)

const ranked = (entries: ReadonlyArray<Entry>, query: string): ReadonlyArray<Entry> => {
  const terms = tokenize(query)
  return entries
    .map((entry) => ({ entry, score: scoreOf(entry, terms) }))
    .filter(({ score }) => terms.length === 0 || score > 0)
    .toSorted(
      (one, other) => other.score - one.score || dottedName(one.entry.tool).localeCompare(dottedName(other.entry.tool)),
    )
    .map(({ entry }) => entry)
}

const exact = (entries: ReadonlyArray<Entry>, query: string): Entry | undefined => {
  const path = query.replace(/^tools\./, "")
  if (!path) return undefined
  return entries.find(({ tool }) => dottedName(tool) === path || toolExpression(tool) === query)
}

const search = (entries: ReadonlyArray<Entry>, input: typeof SearchInput.Type): typeof SearchOutput.Type => {
  const { query = "", namespace, limit = DEFAULT_LIMIT, offset = 0 } = input
  const inScope = entries.filter(({ tool }) => namespace === undefined || tool.path[0] === namespace)
  const only = exact(inScope, query.trim())
  const found = only ? [only] : ranked(inScope, query)
  const items = found.slice(offset, offset + limit).map(({ tool }) => ({
    path: toolExpression(tool),
    description: tool.description,
    signature: signatureOf(tool, true),
  }))
  const remaining = Math.max(found.length - offset - items.length, 0)
  return { items, remaining, next: remaining > 0 ? { offset: offset + items.length } : null }
}

/** The search over these tools, as a tool like them. */
export const makeSearchTool = (tools: ReadonlyArray<ToolDefinition>): ToolDefinition => {
  let entries: ReadonlyArray<Entry> | undefined
  return {
    path: ["$rivuzidi", "search"],
    description: "Finds the tools that scripts can call.",
    input: schemaOf(SearchInput),
    output: schemaOf(SearchOutput),
    run: (input) =>
      Effect.sync(() => {
        entries ??= tools.map(entryOf)
        return search(entries, input as typeof SearchInput.Type)
      }),
  }
}
