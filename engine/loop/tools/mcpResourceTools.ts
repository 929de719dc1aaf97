/** Tools by which a model finds and reads the resources of connected servers. */
import { Effect, type JsonSchema, Predicate } from "effect"
import type * as MCP from "../../mcp/MCP.ts"
import type { Ruleset } from "../../permission/PermissionRule.ts"
import type { ToolContext } from "../../tool/ToolContext.ts"
import type { Result } from "../../tool/Tool.ts"
import { formatMcpResourceContent } from "./mcpResourceContent.ts"

/**
 * The descriptions of the read tool spell out list_mcp_resources by hand, so a new name here has
 * to be written there too.
 */
export const MCP_RESOURCE_TOOLS = {
  list: "list_mcp_resources",
  listTemplates: "list_mcp_resource_templates",
  read: "read_mcp_resource",
} as const

export interface ResourceTool {
  readonly description: string
  readonly schema: JsonSchema.JsonSchema
  /** The output is not cut to length yet. */
  readonly execute: (args: unknown, context: ToolContext) => Effect.Effect<Result, unknown>
}

/**
 * Ends the call as a defect and not as a typed failure, so the helpers below keep an empty error
 * type. In a generator, nothing after a yielded refusal runs.
 */
const refuse = (message: string) => Effect.die(new Error(message))

/**
 * Undefined, null and an empty string all count as not given, and so does every name when the
 * arguments aren't an object. Another type, such as the number 5, is refused rather than
 * converted.
 */
const optionalText = (args: unknown, name: string) => {
  const value = Predicate.isObject(args) ? (args as Readonly<Record<string, unknown>>)[name] : undefined
  if (Predicate.isNullish(value) || value === "") return Effect.undefined
  return typeof value === "string" ? Effect.succeed(value) : refuse(`${name} must be a string`)
}

/**
 * Builds on optionalText, so an empty string is refused as missing too.
 */
const requiredText = (args: unknown, name: string) =>
  Effect.filterOrElse(optionalText(args, name), Predicate.isNotUndefined, () => refuse(`${name} is required`))

/**
 * Goes by what the server announced. A client that has no capabilities to show counts as having no
 * resources.
 */
const hasResources = (client: MCP.Client) => client.getServerCapabilities()?.resources !== undefined

/** The names of the servers that have any, in order. */
export const resourceServers = (clients: Readonly<Record<string, MCP.Client>>): ReadonlyArray<string> =>
  Object.keys(clients)
    .filter((name) => hasResources(clients[name]!))
    .toSorted((one, other) => one.localeCompare(other))

/**
 * The refusal names the servers that would do, so that the model can correct its next call; with
 * none to offer, that part is left out.
 */
const assertOffered = (server: string, servers: ReadonlyArray<string>) => {
  if (servers.includes(server)) return Effect.void
  const others = servers.length > 0 ? `. Available resource servers: ${servers.join(", ")}` : ""
  return refuse(`MCP server "${server}" does not support resources${others}`)
}

/**
 * Here client is the name of the server, not a connection. Which of the two addresses is filled
 * depends on the listing.
 */
interface Entry {
  readonly client: string
  readonly name: string
  readonly uri?: string
  readonly uriTemplate?: string
}

/**
 * All in which the two list tools differ; listTool does the rest for both.
 */
interface Listing {
  /** The key of the list, also where it is shown. */
  readonly key: "resources" | "resourceTemplates"
  readonly title: string
  /**
   * The field of an entry that settles the order when server and name are the same.
   */
  readonly address: "uri" | "uriTemplate"
  readonly description: string
  /**
   * The text that tells the model what the server parameter means.
   */
  readonly server: string
}

const listings: ReadonlyArray<Listing & { readonly tool: string }> = [
  {
    tool: MCP_RESOURCE_TOOLS.list,
    key: "resources",
    title: "MCP resources",
    address: "uri",
    description:
      "Lists resources provided by connected MCP servers. Resources provide context such as files, database schemas, or application-specific information.",
    server: "Optional MCP server name. When omitted, lists resources from every connected server.",
  },
  {
    tool: MCP_RESOURCE_TOOLS.listTemplates,
    key: "resourceTemplates",
    title: "MCP resource templates",
    address: "uriTemplate",
    description:
      "Lists resource templates provided by connected MCP servers. Resource templates are parameterized resources that can be read after filling in their URI template.",
    server: "Optional MCP server name. When omitted, lists resource templates from every connected server.",
  },
]

/**
 * Builds the schema of an object whose parameters are all strings. Without a second argument the
 * required field is absent, and every parameter is optional.
 */
const objectOf = (descriptions: Readonly<Record<string, string>>, required?: ReadonlyArray<string>) => ({
  type: "object",
  properties: Object.fromEntries(
    Object.entries(descriptions).map(([name, description]) => [name, { type: "string", description }]),
  ),
  ...(required && { required }),
  additionalProperties: false,
})

/** The servers, and whom the agent may use of them. */
interface Reach {
  readonly servers: MCP.Interface
  readonly rules: Ruleset
}

/**
 * Settles which servers are meant, then asks for consent, and only then fetches. An unknown server
 * is therefore refused before the user is bothered with a question.
 */
const listTool = ({ servers, rules }: Reach, { key, title, address, ...told }: Listing): ResourceTool => {
  // One sort key of server, name and address. A missing address becomes an empty string in the
  // join.
  const place = (entry: Entry) => [entry.client, entry.name, entry[address]].join("\0")
  return {
    description: told.description,
    schema: objectOf({ server: told.server }),
    execute: Effect.fnUntraced(function* (args, context) {
      const server = yield* optionalText(args, "server")
      const offered = resourceServers(yield* servers.clients(rules))
      if (server !== undefined) yield* assertOffered(server, offered)
      const asked = server === undefined ? offered : [server]
      // For the server "docs" this gives "mcp:docs:*". Without a server there is one such pattern
      // for each one offered, so the consent covers exactly the servers that are listed below.
      const patterns = asked.map((name) => `mcp:${name}:*`)
      yield* context.ask({
        permission: "read",
        metadata: server === undefined ? {} : { server },
        patterns,
        always: patterns,
      })
      // The key is also the name of the method that fetches the list. The declared type brings the
      // results of both methods under Entry.
      const list = (name: string): Effect.Effect<Readonly<Record<string, Entry>>> => servers[key](name)
      // All servers are asked at the same time, yet the lists come back in the order of the names.
      const lists = yield* Effect.forEach(asked, list, { concurrency: "unbounded" })
      // Sorting comes before the renaming, because place reads client. The model then sees the
      // name as server, which is what the read tool calls its parameter.
      const entries = lists
        .flatMap((entries) => Object.values(entries))
        .toSorted((one, other) => place(one).localeCompare(place(other)))
        .map(({ client, ...entry }) => ({ ...entry, server: client }))
      return {
        title: server === undefined ? title : `${title}: ${server}`,
        metadata: { count: entries.length, servers: offered, ...(server !== undefined && { server }) },
        output: JSON.stringify({ [key]: entries }, null, 2),
      }
    }),
  }
}

/**
 * Checks run from cheap to costly: the arguments, the connection, the capability, the consent, and
 * last the request to the server. Each one that fails ends the call there.
 */
const readTool = ({ servers, rules }: Reach): ResourceTool => ({
  description:
    "Read a specific resource from an MCP server using the server name and resource URI. The URI is an MCP identifier and does not need to be a file URL.",
  schema: objectOf(
    {
      server: "MCP server name exactly as returned by list_mcp_resources.",
      uri: "Resource URI to read. Use the exact URI string returned by list_mcp_resources.",
    },
    ["server", "uri"],
  ),
  execute: Effect.fnUntraced(function* (args, context) {
    const server = yield* requiredText(args, "server")
    const uri = yield* requiredText(args, "uri")
    const clients = yield* servers.clients(rules)
    // The name comes from the model. Without the check for an own key, a name such as
    // "constructor" would find something that every object inherits.
    const client = Object.hasOwn(clients, server) ? clients[server] : undefined
    if (!client) return yield* refuse(`MCP server "${server}" is not connected`)
    if (!hasResources(client)) return yield* refuse(`MCP server "${server}" does not support resources`)
    yield* context.ask({
      permission: "read",
      metadata: { server, uri },
      patterns: [`mcp:${server}:${uri}`],
      always: [`mcp:${server}:*`],
    })
    const result = yield* servers.readResource(server, uri)
    if (!result) return yield* refuse(`Failed to read MCP resource: ${server}/${uri}`)
    // The metadata keeps both counts, as they can differ: three items with one text and one
    // refused file give 3 contents and 1 attachment.
    const { contents, attachments, text } = formatMcpResourceContent(server, uri, result)
    return {
      title: `MCP resource: ${uri}`,
      metadata: { server, uri, contents, attachments: attachments.length },
      output: text,
      attachments,
    }
  }),
})

/**
 * The tool's name is split off to become the key, and the rest of the listing goes to listTool.
 * All tools share the same servers and rules.
 */
export const mcpResourceTools = (servers: MCP.Interface, rules: Ruleset): Readonly<Record<string, ResourceTool>> => ({
  ...Object.fromEntries(listings.map(({ tool, ...listing }) => [tool, listTool({ servers, rules }, listing)])),
  [MCP_RESOURCE_TOOLS.read]: readTool({ servers, rules }),
})
