/** What a model is told of the tools that its scripts can call, and of the language. */
import { type Namespace, catalogLine, pickTools } from "./pickTools.ts"
import { makeSearchTool } from "./searchTools.ts"
import { signatureOf, type ToolDefinition } from "./ToolDefinition.ts"

/** In tokens. */
const DEFAULT_CATALOG_BUDGET = 4000

type Extent = "empty" | "partial" | "complete"

const opening = "This is a restricted JavaScript language for calling tools, not a general-purpose runtime."

const inside = (which: string) =>
  `Inside the confined interpreter, \`tools\` contains the Code Mode tools ${which} below and internal runtime tools; surrounding agent tools are not available.`

const introductions: Readonly<Record<Extent, string>> = {
  empty: opening,
  partial: `${opening} ${inside("listed or searchable")}`,
  complete: `${opening} ${inside("listed")}`,
}

const workflows: Readonly<Record<Extent, ReadonlyArray<string>>> = {
  empty: [],
  partial: [
    '1. If needed, discover tools: `return await tools.$rivuzidi.search({ query: "<intent + key nouns>" })`.',
    "2. In the next execution, copy a returned path exactly, call it, and return only the needed fields.",
  ],
  complete: [
    "1. Pick a tool from the list under `## Available tools` - each line is the exact call signature; use it as-is rather than guessing segments.",
    "2. Call it using the exact signature shown: `const result = await tools.<namespace>.<tool>(input)`; bracket notation and quotes are part of the path.",
    "3. Return only the fields you need from structured results; narrow unknown results before reading fields, and avoid returning large raw payloads.",
  ],
}

const only = (which: string) =>
  `- Only Code Mode tools ${which} and internal runtime tools are available; surrounding agent tools are not implicitly exposed.`

const rules = (extent: Extent): ReadonlyArray<string> => [
  only(extent === "complete" ? "listed here" : "listed here or returned by `tools.$rivuzidi.search`"),
  "- Filter, aggregate, and transform collections in code - never return them raw or call a tool per item across messages.",
  "- A result typed `Promise<unknown>` may be structured data or text. Before reading fields, check that it is a non-null object and not an array; otherwise handle the returned text or primitive directly.",
  '- Run independent calls in parallel: `await Promise.all(items.map((item) => tools.<namespace>.<tool>(item)))`, or use `tools.<namespace>["tool-name"](item)` when the listed signature uses bracket notation.',
  "- `Object.keys(tools)` lists namespaces; `Object.keys(tools.<namespace>)` lists its tools; `for...in` works on both.",
  ...(extent === "partial"
    ? [
        '- Browse one namespace: `await tools.$rivuzidi.search({ query: "", namespace: "<name>" })`.',
        "- If search returns `next`, repeat the same search with `offset: next.offset`.",
      ]
    : []),
]

const language = [
  "Use common JavaScript data operations, functions, control flow, selected standard-library methods, and awaited tool calls. Built-ins include Date, RegExp, Map, Set, URL, URLSearchParams, and URI encoding helpers.",
  "Modules/imports, classes, generators, timers, fetch, eval, prototype access, unlisted methods, and promise chaining are unavailable. Use Code Mode tools for external operations. Use await with try/catch.",
  "Dates and URLs serialize to strings at data boundaries; Map/Set/RegExp/URLSearchParams serialize to `{}`.",
]

const labelOf = ({ tools, shown }: Namespace): string => {
  const count = `${tools.length} tool${tools.length === 1 ? "" : "s"}`
  if (shown.size === tools.length) return count
  return shown.size === 0 ? `${count}, none shown` : `${count}, ${shown.size} shown`
}

const listed = (namespace: Namespace): ReadonlyArray<string> => [
  `- ${namespace.name} (${labelOf(namespace)})`,
  ...namespace.tools.filter((tool) => namespace.shown.has(tool)).map(catalogLine),
]

const section = (title: string, lines: ReadonlyArray<string>) => ["", `## ${title}`, "", ...lines]

const available = (extent: Extent, namespaces: ReadonlyArray<Namespace>, total: number): ReadonlyArray<string> => {
  if (extent === "empty") return section("Available tools", ["No tools are currently available."])
  const lines = namespaces.flatMap(listed)
  if (extent === "complete")
    return section("Available tools (COMPLETE list - every tool is shown below with its full call signature)", lines)
  const shown = namespaces.reduce((sum, namespace) => sum + namespace.shown.size, 0)
  return section(`Available tools (PARTIAL - ${shown} of ${total} shown; find the rest with tools.$rivuzidi.search)`, [
    ...lines,
    "",
    "Search returns complete callable signatures:",
    `- ${signatureOf(makeSearchTool([]), true)}`,
  ])
}

const extentOf = (tools: ReadonlyArray<ToolDefinition>, namespaces: ReadonlyArray<Namespace>): Extent => {
  if (tools.length === 0) return "empty"
  return namespaces.every((namespace) => namespace.shown.size === namespace.tools.length) ? "complete" : "partial"
}

export const instructions = (tools: ReadonlyArray<ToolDefinition>, budget = DEFAULT_CATALOG_BUDGET): string => {
  const namespaces = pickTools(tools, budget)
  const extent = extentOf(tools, namespaces)
  return [
    introductions[extent],
    ...(extent === "empty"
      ? []
      : [
          "Do not infer or normalize tool names; use only exact signatures shown below or returned by search.",
          ...section("Workflow", workflows[extent]),
          ...section("Rules", rules(extent)),
        ]),
    ...section("Language", language),
    ...available(extent, namespaces, tools.length),
  ].join("\n")
}
