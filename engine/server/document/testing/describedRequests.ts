/** Requests as the published document describes them, and the same with something odd in one place. */
import { type JsonSchema, referencedIn } from "../JsonSchema.ts"

interface Operation {
  readonly operationId: string
  readonly parameters: ReadonlyArray<{ name: string; in: string; required: boolean; schema: JsonSchema }>
  readonly requestBody?: { readonly content: Readonly<Record<string, { readonly schema: JsonSchema }>> }
}

export interface Document {
  readonly paths: Readonly<Record<string, Readonly<Record<string, Operation>>>>
  readonly components: { readonly schemas: Readonly<Record<string, JsonSchema>> }
}

type Values = Readonly<Record<string, unknown>>

/**
 * The path is already filled in, while query values keep their types until they are sent. An
 * undefined body means that the route describes no JSON body.
 */
export interface DescribedRequest {
  readonly operationId: string
  readonly method: string
  readonly path: string
  readonly query: Values
  readonly body: unknown
}

/** Some values have to be more than any text. */
const known: Values = { workspace: "", directory: "", path: "tessaret.json", url: "data:text/plain,text" }

/** A value as the schema describes it, with every field that it may have. */
const example = (schema: JsonSchema, schemas: Document["components"]["schemas"], depth = 0): unknown => {
  // Each step adds to the depth, through references and unions as well as through fields and
  // items.
  const next = (each: JsonSchema) => example(each, schemas, depth + 1)
  const name = referencedIn(schema)
  if (name !== undefined) return next(schemas[name]!)
  const { type, properties = {}, required = [], items, anyOf, allOf, pattern, minimum } = schema
  if (schema["enum"]) return (schema["enum"] as ReadonlyArray<unknown>)[0]
  // Only the first alternative is tried; the others of a union never appear in a request.
  const [first] = anyOf ?? allOf ?? []
  if (first) return next(first)
  if (type === "object") {
    // From depth 4 on, only required fields remain, which ends the descent into components that
    // hold themselves in an optional field. One that requires itself would recur without end.
    const wanted = Object.entries(properties).filter(([key]) => depth < 4 || (required as Array<string>).includes(key))
    // A known value wins over the schema at any depth. `??` lets the empty workspace and directory
    // stand.
    return Object.fromEntries(wanted.map(([key, each]) => [key, known[key] ?? next(each)]))
  }
  if (type === "array") return items ? [next(items)] : []
  // Suits patterns that only fix a prefix: `^abc` gives "abc_1".
  if (type === "string") return typeof pattern === "string" ? `${pattern.replace(/\W/g, "")}_1` : "text"
  if (type === "boolean") return true
  // A minimum of 0 gives 1 and a minimum of 5 gives 5; a maximum is not looked at. A schema
  // without a type ends up here too and gets 1.
  return type === "null" ? null : Math.max(1, (minimum as number) ?? 1)
}

export const describedRequests = ({ paths, components: { schemas } }: Document): ReadonlyArray<DescribedRequest> =>
  Object.entries(paths).flatMap(([template, operations]) =>
    Object.entries(operations).map(([method, { operationId, parameters, requestBody }]) => {
      // Optional parameters are filled in as well, so each described parameter of the query is
      // sent.
      const valuesIn = (place: string) =>
        Object.fromEntries(
          parameters
            .filter((parameter) => parameter.in === place)
            .map(({ name, schema }) => [name, known[name] ?? example(schema, schemas)]),
        )
      const params = valuesIn("path")
      const schema = requestBody?.content["application/json"]?.schema
      return {
        operationId,
        method: method.toUpperCase(),
        path: template.replaceAll(/\{(\w+)\}/g, (_, name: string) => `${params[name]}`),
        query: valuesIn("query"),
        body: schema && example(schema, schemas),
      }
    }),
  )

/**
 * A query carries only text, so its numbers are written as such. The list for bodies has what JSON
 * alone can express: real numbers, null and an array.
 */
const oddTexts = ["\0", "-1", "1.5", "1e300", "%"]
const oddValues = ["\0", -1.5, 1e300, null, [null]]

/** All routes read these alike. */
const isRouting = (name: string) => name === "directory" || name === "workspace"

/** One for each odd value in each place of the query and of the body. */
export const oddRequests = (request: DescribedRequest): ReadonlyArray<DescribedRequest> => {
  const { operationId, query, body } = request
  // The routing names are varied for session.list only; elsewhere they keep their example values.
  const names = Object.keys(query).filter((name) => operationId === "session.list" || !isRouting(name))
  // A missing body, an array or a plain value has no fields to vary, so only the query is changed
  // then.
  const fields = typeof body === "object" && body !== null && !Array.isArray(body) ? (body as Values) : {}
  // Each variant differs from the request in one place, and path parameters are left as they are.
  // Three query names and two body fields make 3 × 5 + 2 × 5 = 25 requests.
  return [
    ...names.flatMap((name) => oddTexts.map((odd) => ({ ...request, query: { ...query, [name]: odd } }))),
    ...Object.keys(fields).flatMap((name) =>
      oddValues.map((odd) => ({ ...request, body: { ...fields, [name]: odd } })),
    ),
  ]
}
