/** The tools of servers, as scripts find them: each server is a namespace. */
import { Effect } from "effect"
import type * as MCP from "../../mcp/MCP.ts"
import { sanitize } from "../../mcp/McpCatalog.ts"
import { type Ruleset, visibleTools } from "../../permission/PermissionRule.ts"
import { instructions } from "./catalogue/instructions.ts"
import type { ToolDefinition } from "./catalogue/ToolDefinition.ts"
import { ToolError } from "./ToolError.ts"

type Tools = Readonly<Record<string, MCP.McpToolEntry>>

export interface CatalogueEntry {
  /** By which rules and plugins know the tool. */
  readonly key: string
  readonly server: string
  /** The tool's name among those of its server. */
  readonly local: string
  readonly tool: MCP.McpToolEntry
}

const entryOf = (key: string, tool: MCP.McpToolEntry, longestFirst: ReadonlyArray<string>): CatalogueEntry => {
  const server = longestFirst.find((name) => key.startsWith(`${name}_`)) ?? key.split("_", 1)[0]!
  const local = key.startsWith(`${server}_`) ? key.slice(server.length + 1) : key
  return { key, server, local, tool }
}

/** The servers' names are given as they stand in keys. */
export const groupByServer = (
  tools: Tools,
  servers: ReadonlyArray<string>,
): ReadonlyMap<string, ReadonlyArray<CatalogueEntry>> => {
  const longestFirst = servers.toSorted((one, other) => other.length - one.length)
  const entries = Object.entries(tools)
    .toSorted(([one], [other]) => one.localeCompare(other))
    .map(([key, tool]) => entryOf(key, tool, longestFirst))
  return Map.groupBy(entries, ({ server }) => server)
}

export const toolTree = (
  entries: ReadonlyArray<CatalogueEntry>,
  run: (entry: CatalogueEntry) => ToolDefinition["run"],
): ReadonlyArray<ToolDefinition> =>
  entries.map((entry) => {
    const { description = "", inputSchema, outputSchema } = entry.tool.def
    return {
      path: [entry.server, entry.local],
      description,
      input: inputSchema,
      output: outputSchema,
      run: run(entry),
    }
  })

const preview = () => () => new ToolError({ message: "Tool preview is not executable." })

/** What a model is told of the tools and of the language of scripts. */
export const describeCatalog = (tools: Tools, servers: ReadonlyArray<string>): string =>
  instructions(toolTree([...groupByServer(tools, servers).values()].flat(), preview))

/** What these rules leave, and the names of the servers that are there. */
export const usableTools = Effect.fnUntraced(function* (mcp: MCP.Interface, rules: Ruleset) {
  const tools = visibleTools(yield* mcp.tools(rules), rules)
  const servers = Object.keys(yield* mcp.clients(rules)).map(sanitize)
  return { tools, servers }
})
