/** Writes the client's operations, with the types of what they take and answer, from the published document. */
import type { OpenApiDocument } from "../Components.ts"
import { type JsonSchema, referencedIn } from "../JsonSchema.ts"

interface Operation {
  readonly operationId: string
  readonly summary?: string
  readonly "x-websocket"?: boolean
  readonly parameters: ReadonlyArray<{ name: string; in: string; required: boolean; schema: JsonSchema }>
  readonly requestBody?: { readonly content: Readonly<Record<string, { readonly schema: JsonSchema }>> }
  readonly responses: Readonly<Record<string, { readonly content?: Readonly<Record<string, { schema: JsonSchema }>> }>>
}

const isName = (text: string) => /^[A-Za-z_$][\w$]*$/.test(text)

const fieldsOf = ({ properties = {}, required = [] }: JsonSchema): ReadonlyArray<string> =>
  Object.entries(properties).map(([name, schema]) => {
    // A name such as `x-id` is no identifier and has to be quoted as a key.
    const key = isName(name) ? name : JSON.stringify(name)
    return `readonly ${key}${(required as ReadonlyArray<string>).includes(name) ? "" : "?"}: ${typeOf(schema)}`
  })

/**
 * Named fields win: further properties beside them are not expressed. Without fields it becomes a
 * record, whose values are unknown unless additionalProperties is a schema.
 */
const objectOf = (schema: JsonSchema) => {
  const { additionalProperties } = schema
  const fields = fieldsOf(schema)
  if (fields.length > 0) return `{ ${fields.join("; ")} }`
  return `Readonly<Record<string, ${typeof additionalProperties === "object" ? typeOf(additionalProperties) : "unknown"}>>`
}

const plainTypes: Readonly<Record<string, string>> = {
  string: "string",
  number: "number",
  integer: "number",
  boolean: "boolean",
  null: "null",
}

/**
 * The order of the tests decides. A reference ends the descent with the component's name, which
 * keeps components that contain themselves finite, and an enum is asked about before `type`, so
 * that its literals aren't lost to plain `string`.
 */
const typeOf = (schema: JsonSchema): string => {
  const { type, anyOf, allOf, items } = schema
  const name = referencedIn(schema)
  if (name !== undefined) return name
  if (schema["enum"])
    return (schema["enum"] as ReadonlyArray<unknown>).map((value) => JSON.stringify(value)).join(" | ")
  // The set drops repeats, so an integer beside a number gives `(number)`. The parentheses keep
  // the union whole where inputOf joins types with `&`.
  if (anyOf) return `(${[...new Set(anyOf.map(typeOf))].join(" | ")})`
  // Beside what it refers to, such a schema holds descriptions.
  if (allOf?.[0]) return typeOf(allOf[0])
  if (type === "object") return objectOf(schema)
  if (type === "array") return `ReadonlyArray<${items ? typeOf(items) : "unknown"}>`
  // A missing type is looked up as "undefined" and a list of types as its joined text, such as
  // "string,null". The table has neither, so both become unknown.
  return plainTypes[String(type)] ?? "unknown"
}

/** A client is bound to its directory. */
const routing = ["directory", "workspace"]

/** "session.prompt_async" becomes `promptAsync` of `session`. */
const placeOf = (operationId: string) => {
  // Only the first part names the group: "v2.session.list" becomes `sessionList` of `v2`.
  const [group = "", ...rest] = operationId.split(".")
  const name = rest.join("_").replaceAll(/_(\w)/g, (_, letter: string) => letter.toUpperCase())
  return { group, name }
}

/**
 * Path and query parameters share one object type, and the JSON body is intersected with it: `{
 * readonly sessionID: string } & Body`. Where there is neither, the joined text is empty and
 * `object` stands in.
 */
const inputOf = ({ parameters, requestBody }: Operation) => {
  const own = parameters.filter(({ name }) => !routing.includes(name))
  const required = own.flatMap((parameter) => (parameter.required ? [parameter.name] : []))
  const properties = Object.fromEntries(own.map(({ name, schema }) => [name, schema]))
  const body = requestBody?.content["application/json"]?.schema
  const types = [...(own.length > 0 ? [objectOf({ properties, required })] : []), ...(body ? [typeOf(body)] : [])]
  return types.join(" & ") || "object"
}

/** A whole record in the body also says where it belongs. */
const repeatedIn = ({ parameters, requestBody }: Operation, { components: { schemas } }: OpenApiDocument) => {
  const body = requestBody?.content["application/json"]?.schema ?? {}
  const resolved = schemas[referencedIn(body) ?? ""] ?? body
  // The first member of a union stands for the whole; a body that is no union stands for itself.
  const [first = resolved] = resolved.anyOf ?? []
  const { properties = {} } = schemas[referencedIn(first) ?? ""] ?? first
  // With a path parameter `id` and a body that has a field `id`, this gives ["id"].
  return parameters.flatMap(({ name, in: place }) => (place === "path" && name in properties ? [name] : []))
}

/**
 * Only status 200 counts, and of its content only the first media type. A route that answers
 * without content gets `object`.
 */
const answerOf = ({ responses }: Operation) => {
  const [media] = Object.values(responses["200"]?.content ?? {})
  return media ? typeOf(media.schema) : "object"
}

const componentsIn = (source: string, { components: { schemas } }: OpenApiDocument) => {
  const declared = new Map<string, string>()
  const declare = (text: string): void => {
    // Looks up each capitalised word in the text. Words like `Readonly` drop out unless a
    // component bears that name.
    for (const [name] of text.matchAll(/\b[A-Z]\w+/g)) {
      const schema = schemas[name]
      if (!schema || declared.has(name)) continue
      declared.set(name, "")
      const type = typeOf(schema)
      // Stored before its own text is searched, so a component that leads back to itself is found
      // in `declared` and the recursion ends.
      declared.set(name, `export type ${name} = ${type}`)
      declare(type)
    }
  }
  declare(source)
  // Sorting makes the output independent of the order in which the components were met.
  return [...declared.keys()].toSorted().map((name) => declared.get(name))
}

export const clientSource = (document: OpenApiDocument): string => {
  const groups = new Map<string, Array<string>>()
  const streams = new Map<string, Array<string>>()
  for (const [path, operations] of Object.entries(document.paths)) {
    for (const [method, operation] of Object.entries(operations) as ReadonlyArray<[string, Operation]>) {
      const { operationId, parameters, summary, responses } = operation
      if (operation["x-websocket"]) continue
      const { group, name } = placeOf(operationId)
      if (responses["200"]?.content?.["text/event-stream"]) {
        // After a gap, only whoever reads a session's events knows where to go on.
        if (!path.includes("{")) streams.set(group, [...(streams.get(group) ?? []), `${name}: "${path}",`])
        continue
      }
      // With get and delete the list of query names stays empty. With the other methods the input
      // may hold body fields too, so the query's names are written out.
      const hasQuery = method !== "get" && method !== "delete"
      const query = parameters.filter((parameter) => parameter.in === "query" && !routing.includes(parameter.name))
      const names = [hasQuery ? query.map((parameter) => parameter.name) : [], repeatedIn(operation, document)]
      // The lists are told apart by position, so only empty ones at the end may go: [[], ["id"]]
      // is written as `, [], ["id"]`, and [[], []] as nothing.
      while (names.at(-1)?.length === 0) names.pop()
      const places = names.map((list) => `, ${JSON.stringify(list)}`).join("")
      const types = `<${inputOf(operation)}, ${answerOf(operation)}>`
      const comment = summary ? `/** ${summary} */\n` : ""
      const call = `${comment}${name}: operation${types}("${method.toUpperCase()}", "${path}"${places}),`
      groups.set(group, [...(groups.get(group) ?? []), call])
    }
  }
  const tableOf = (members: ReadonlyMap<string, ReadonlyArray<string>>) =>
    [...members].map(([group, lines]) => `${group}: {\n${lines.join("\n")}\n},`).join("\n")
  // Components are gathered from this table alone; a stream contributes its name and path, but no
  // type.
  const table = tableOf(groups)
  return [
    "/** Written by engine/server/document/scripts/writeClient.ts from the server's own description: don't edit it. */",
    `import { operation } from "./Operation.ts"`,
    ...componentsIn(table, document),
    `/** The server's endpoints by group and name. */\nexport const operations = {\n${table}\n} as const`,
    `/** Endpoints that tell of events for as long as somebody listens. */\nexport const streams = {\n${tableOf(streams)}\n} as const`,
  ].join("\n\n")
}
