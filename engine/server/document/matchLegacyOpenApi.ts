/**
 * Brings the generated document into the form in which clients know it. Routes of the first generation answer errors in
 * their own way and say nothing of logins.
 */
import { collapseDuplicateComponents, normalizeComponentNames, type OpenApiDocument, refersTo } from "./Components.ts"
import { type JsonSchema, nullable, referencedIn, referenceTo, stripOptionalNull } from "./JsonSchema.ts"
import { QueryParameterSchemas } from "./QueryParameterSchemas.ts"

interface Media {
  schema: JsonSchema
}

interface Answer {
  readonly description?: string
  readonly content?: Record<string, Media>
}

/**
 * The fields without readonly are the ones that the steps below replace or delete in place.
 */
interface Operation {
  parameters?: ReadonlyArray<{ readonly name: string; readonly in: string; schema?: JsonSchema }>
  requestBody?: { required?: boolean; readonly content: Record<string, Media> }
  responses?: Record<string, Answer>
  security?: unknown
}

const json = "application/json"

/**
 * The slash matters: "/api/session" counts as a newer route, while "/apis" would not.
 */
const isV2ApiPath = (path: string) => path === "/api" || path.startsWith("/api/")

const LegacyComponentDescriptions: Readonly<Record<string, string>> = {
  LogLevel: "Log level",
  ServerConfig: "Server configuration for tessaret serve and web commands",
  LayoutConfig: "@deprecated Always uses stretch layout.",
}

/**
 * An enum of one value lets the generated client type the name as a literal, by which callers can
 * tell errors apart.
 */
const legacyError = (name: string, data: JsonSchema): JsonSchema => ({
  type: "object",
  required: ["name", "data"],
  properties: { name: { type: "string", enum: [name] }, data },
})

/**
 * Keys are component names, and the name inside a record may differ: BadRequestError carries
 * "BadRequest", while NotFoundError carries its own name.
 */
const legacyErrors: Readonly<Record<string, JsonSchema>> = {
  BadRequestError: legacyError("BadRequest", {
    type: "object",
    required: ["message"],
    properties: {
      message: { type: "string" },
      kind: { type: "string", enum: ["Params", "Headers", "Query", "Body", "Payload"] },
    },
  }),
  NotFoundError: legacyError("NotFoundError", {
    type: "object",
    required: ["message"],
    properties: { message: { type: "string" } },
  }),
}

/** What the platform calls its own errors. */
const builtInErrors = {
  BadRequest: ["BadRequest", "EffectHttpApiErrorBadRequest", "effect_HttpApiError_BadRequest"],
  NotFound: ["NotFound", "EffectHttpApiErrorNotFound", "effect_HttpApiError_NotFound"],
}

/**
 * Does nothing when the schema, its properties or the named one is absent, so an override for a
 * component that the document lacks passes without an error.
 */
const withProperty = (schema: JsonSchema | undefined, name: string, change: (property: JsonSchema) => JsonSchema) => {
  const property = schema?.properties?.[name]
  if (schema?.properties && property) schema.properties[name] = change(property)
}

/**
 * Changes the given record itself. Two fields keep their shape: a `share` with a `url` has only
 * that url made nullable, and `time` is entered, so its fields become nullable but `time` doesn't.
 * Without such properties, both are treated like the other fields.
 */
const makePropertiesNullable = (properties: Record<string, JsonSchema> = {}): void => {
  for (const [name, property] of Object.entries(properties)) {
    if (name === "share" && property.properties?.["url"]) withProperty(property, "url", nullable)
    else if (name === "time" && property.properties) makePropertiesNullable(property.properties)
    else properties[name] = nullable(property)
  }
}

/**
 * An empty schema admits any further value. A boolean or missing schema is left alone.
 */
const openTo = (schema: JsonSchema | boolean | undefined) => {
  if (typeof schema === "object") schema.additionalProperties = {}
}

/**
 * Gives the schema of a record's values, or undefined where further fields are only allowed or
 * forbidden by a boolean, so that lookups can be chained.
 */
const additionalOf = (schema: JsonSchema | undefined) =>
  typeof schema?.additionalProperties === "object" ? schema.additionalProperties : undefined

/**
 * Finds components by the names they have after renaming and collapsing, so it has to follow both
 * steps.
 */
const applyLegacySchemaOverrides = (schemas: Record<string, JsonSchema>) => {
  openTo(schemas["AgentConfig"])
  withProperty(schemas["Command"], "template", () => ({ type: "string" }))
  for (const name of ["branch", "directory", "extra"]) withProperty(schemas["Workspace"], name, nullable)
  withProperty(schemas["GlobalSession"], "project", nullable)
  const provider = schemas["ProviderConfig"]?.properties
  openTo(provider?.["options"])
  // Goes from the table of models to the schema of one model, and from its `variants` to the
  // schema of one variant, which then admits further fields.
  openTo(additionalOf(additionalOf(provider?.["models"])?.properties?.["variants"]))
  const updated = schemas["SyncEventSessionUpdated"]?.properties?.["data"]?.properties?.["info"]
  makePropertiesNullable(updated?.properties)
}

/**
 * A component keeps a description only if the table has one for it, and then the table's text
 * wins. Descriptions of single fields stay.
 */
const normalizeComponentDescriptions = (schemas: Record<string, JsonSchema>) => {
  for (const [name, schema] of Object.entries(schemas)) {
    const description = LegacyComponentDescriptions[name]
    if (description === undefined) delete schema.description
    else schema.description = description
  }
}

const answerOf = (description: string, type: string, schema: JsonSchema): Answer => ({
  description,
  content: { [type]: { schema } },
})

/**
 * Either the description equals the built-in name, or each alternative of the JSON schema refers
 * to a known component. So a union of BadRequest and InvalidRequestError counts as a bad request
 * if the latter is passed in `others`, but one unknown member beside them makes it false.
 */
const isError = ({ description, content }: Answer, name: keyof typeof builtInErrors, ...others: Array<string>) => {
  const schema = content?.[json]?.schema ?? {}
  const components = (schema.anyOf ?? [schema]).map(referencedIn)
  const known = [...builtInErrors[name], ...others]
  return description === name || components.every((component) => component && known.includes(component))
}

/**
 * Replaces the whole answer, description included. A 400 or 404 that isn't recognised as a
 * built-in error stays as the route declared it.
 */
const normalizeLegacyErrorResponses = (responses: Record<string, Answer>) => {
  const { "400": bad, "404": missing } = responses
  if (bad && isError(bad, "BadRequest", "InvalidRequestError"))
    responses["400"] = answerOf("Bad request", json, referenceTo("BadRequestError"))
  if (missing && isError(missing, "NotFound"))
    responses["404"] = answerOf("Not found", json, referenceTo("NotFoundError"))
}

/**
 * Keys begin with the lower-case method, unlike those of QueryParameterSchemas. The values are
 * names of components.
 */
const streams: Readonly<Record<string, string>> = {
  "get /event": "Event",
  "get /global/event": "GlobalEvent",
  "get /api/event": "V2Event",
  "get /api/session/{sessionID}/event": "SessionDurableEvent",
}

/** Travels as `location[directory]` and `location[workspace]`. */
const locationParameter = {
  style: "deepObject",
  explode: true,
  schema: { type: "object", properties: { directory: { type: "string" }, workspace: { type: "string" } } },
}

/** Documents know no path of any length. A client writes its separators as "%2F". */
const nameWildcards = ({ paths }: OpenApiDocument) => {
  for (const [path, operations] of Object.entries(paths)) {
    if (!path.endsWith("/*")) continue
    // One object serves each method of the path, so a later change to it shows in all of them.
    const parameter = { name: "path", in: "path", required: true, schema: { type: "string" } }
    for (const operation of Object.values(operations) as ReadonlyArray<Operation>)
      operation.parameters = [parameter, ...(operation.parameters ?? [])]
    paths[path.replace("*", "{path}")] = operations
    delete paths[path]
  }
}

/** These two answer with what the model says. */
const answeringRoutes = ["post /session/{sessionID}/message", "post /session/{sessionID}/command"]

const assistantAnswer: JsonSchema = {
  type: "object",
  required: ["info", "parts"],
  properties: { info: referenceTo("AssistantMessage"), parts: { type: "array", items: referenceTo("Part") } },
}

/** A body that may hold null where others leave the field out. */
const nullableBodies: Readonly<Record<string, ReadonlyArray<string>>> = {
  "post /experimental/workspace": ["branch", "extra"],
  "post /experimental/workspace/warp": ["id"],
}

const normalizeBody = (route: string, body: NonNullable<Operation["requestBody"]>, document: OpenApiDocument) => {
  const media = body.content[json]
  if (!media) return
  media.schema = stripOptionalNull(media.schema)
  // A body that is only a reference is changed in its component, and so wherever else that
  // component is used; an inline body is changed on the spot.
  const schema = document.components.schemas[referencedIn(media.schema) ?? ""] ?? media.schema
  // Null is put in after stripOptionalNull has run on the body, so that it doesn't pass through
  // that step.
  for (const name of nullableBodies[route] ?? [])
    withProperty(schema, name, (property) => ({ anyOf: [property, { type: "null" }] }))
}

/**
 * Changes the operation in place. The defaults are not written back: without `responses`, the
 * edits below land in an object that is thrown away.
 */
const normalizeOperation = (method: string, path: string, operation: Operation, document: OpenApiDocument) => {
  const route = `${method} ${path}`
  const { requestBody, responses = {}, parameters = [] } = operation
  if (requestBody) {
    // By the OpenAPI standard a body without `required` is optional, so routes outside /api
    // announce optional bodies.
    if (!isV2ApiPath(path)) delete requestBody.required
    normalizeBody(route, requestBody, document)
  }
  for (const { content = {} } of Object.values(responses))
    for (const media of Object.values(content)) if (media.schema) media.schema = stripOptionalNull(media.schema)
  if (!isV2ApiPath(path)) {
    delete operation.security
    delete responses["401"]
    normalizeLegacyErrorResponses(responses)
  }
  if (route === "post /experimental/console/switch") delete responses["400"]
  const answer = responses["200"]?.content?.[json]
  // Each route gets its own copy, so a change to one answer reaches neither the other nor the
  // constant.
  if (answer && answeringRoutes.includes(route)) answer.schema = structuredClone(assistantAnswer)
  const stream = streams[route]
  // Replaces the whole 200 answer. clientSource recognises a stream by this media type and keeps
  // it out of the ordinary operations.
  if (stream) responses["200"] = answerOf("Event stream", "text/event-stream", referenceTo(stream))
  for (const parameter of parameters) {
    if (!parameter.schema) continue
    if (parameter.name === "location") {
      // Sets style, explode and schema, and leaves the parameter's name and place as they are.
      Object.assign(parameter, structuredClone(locationParameter))
      continue
    }
    // The method is put in upper case to fit the table's keys: "get", "/session" and "limit" look
    // up "GET /session limit". Path and header parameters give false here and keep their own
    // schema, less an optional null.
    const known = parameter.in === "query" && QueryParameterSchemas[`${method.toUpperCase()} ${path} ${parameter.name}`]
    parameter.schema = known ? structuredClone(known) : stripOptionalNull(parameter.schema)
  }
}

/**
 * The loop below treats only these keys of a path as operations; an entry under another key skips
 * normalizeOperation.
 */
const methods = ["get", "post", "put", "delete", "patch"]

/**
 * Changes the given document and returns the same object. The order counts: names are settled
 * before components are looked up by them, wildcards are renamed before routes are matched, and
 * unused errors go last.
 */
export const matchLegacyOpenApi = (document: OpenApiDocument): OpenApiDocument => {
  const { components, paths } = document
  // Taken before the renaming, so the later steps rely on the renaming to work on this same
  // object.
  const { schemas } = components
  for (const [name, schema] of Object.entries(schemas)) schemas[name] = stripOptionalNull(schema)
  normalizeComponentNames(document)
  collapseDuplicateComponents(document)
  applyLegacySchemaOverrides(schemas)
  normalizeComponentDescriptions(schemas)
  // Comes after the descriptions are normalized and overwrites components of the same names. The
  // clone keeps one document's changes out of the table that the next call uses.
  Object.assign(schemas, structuredClone(legacyErrors))
  delete components.securitySchemes
  // Has to precede the loop, which adjusts the new path parameter too and builds its route keys
  // from the final paths.
  nameWildcards(document)

  for (const [path, operations] of Object.entries(paths)) {
    for (const method of methods) {
      const operation = operations[method] as Operation | undefined
      if (operation) normalizeOperation(method, path, operation, document)
    }
  }
  // Only now do the answers point to the legacy errors, so a built-in error that no path refers to
  // can go. One that is still in use stays.
  for (const name of ["Unauthorized", ...Object.values(builtInErrors).flat()])
    if (!refersTo(paths, name)) delete schemas[name]
  return document
}
