/**
 * The arguments of somebody else's tool as all providers take them: one object, after the current standard of JSON Schema. For
 * a single tool in another form, some of them refuse the whole request.
 */
import { decodedAddress } from "../../foundation/decodedAddress.ts"
import { isRecord, type JsonObject } from "../Options.ts"
import { combiners, has, mapInner, type Node, without } from "./schemaNodes.ts"

type Change = (node: Node) => Node

const listIn = (value: unknown): ReadonlyArray<unknown> => (Array.isArray(value) ? value : [])

const textsIn = (value: unknown) => listIn(value).filter((one) => typeof one === "string")

const membersOf = (value: unknown): Node => (isRecord(value) ? value : {})

/** In older schemas, a mark beside a limit says that the limit itself is excluded. */
const withOwnLimit =
  (limit: string, exclusive: string): Change =>
  (node) => {
    if (typeof node[exclusive] !== "boolean") return node
    const isExclusive = node[exclusive] && has(node, limit)
    return isExclusive ? { ...without(node, limit), [exclusive]: node[limit] } : without(node, exclusive)
  }

/** Whoever knows no places takes the kinds of all of them for each. */
const kindOfAll = (schemas: ReadonlyArray<unknown>) => {
  const kinds = [...new Set(schemas.flatMap((schema) => membersOf(schema)["type"]))]
  if (kinds.includes(undefined)) return {}
  return { type: kinds.length === 1 ? kinds[0] : kinds }
}

/** In older schemas, `items` may list what stands at each place. */
const withPlaces: Change = (node) => {
  const { items, additionalItems, ...rest } = node
  if (!Array.isArray(items)) return node
  if (items.length === 0) return rest
  return {
    ...rest,
    prefixItems: items,
    items: isRecord(additionalItems) ? additionalItems : kindOfAll(items),
    ...(additionalItems === false && { maxItems: items.length }),
  }
}

/** In older schemas, each property says by itself that it is required. */
const withRequiredNames: Change = (node) => {
  const marked = Object.entries(membersOf(node["properties"])).filter(([, one]) => membersOf(one)["required"] === true)
  const required = [...new Set([...textsIn(node["required"]), ...marked.map(([name]) => name)])]
  return { ...without(node, "required"), ...(required.length > 0 && { required }) }
}

const changes = [
  withOwnLimit("minimum", "exclusiveMinimum"),
  withOwnLimit("maximum", "exclusiveMaximum"),
  withPlaces,
  withRequiredNames,
]

const renewed: Change = (node) => changes.reduce((changed, change) => change(changed), node)

/** Their values are no schemas. */
const data = ["const", "default", "enum", "examples"]

/** What a reference means. Other documents are never looked up. */
const findIn = (root: Node, reference: unknown): Node | undefined => {
  if (typeof reference !== "string" || !reference.startsWith("#")) return undefined
  const path = decodedAddress(reference).split("/").slice(1)
  const found = path.reduce<unknown>((place, name) => {
    const key = name.replaceAll("~1", "/").replaceAll("~0", "~")
    return typeof place === "object" && place !== null && Object.hasOwn(place, key)
      ? Reflect.get(place, key)
      : undefined
  }, root)
  return isRecord(found) ? found : undefined
}

/** Writes schemas anew. What others refer to goes to the one place where all providers look for it. */
const makeWriter = (root: Node) => {
  const names = new Map<Node, string>()
  const definitions: Record<string, unknown> = {}

  const refer = (target: Node, reference: string): Node => {
    const name = names.get(target) ?? `${/\w*$/.exec(reference)?.[0]}_${names.size + 1}`
    if (!names.has(target)) {
      names.set(target, name)
      definitions[name] = write(target)
    }
    return { $ref: `#/$defs/${name}` }
  }

  const write = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(write)
    if (!isRecord(value)) return value
    const { $ref, ...node } = without(renewed(value), "$schema", "$id", "id", "$defs", "definitions")
    const target = findIn(root, $ref)
    return {
      ...mapInner(node, write),
      ...Object.fromEntries(Object.entries(node).filter(([key]) => data.includes(key))),
      ...(target && refer(target, decodedAddress(`${$ref}`))),
    }
  }
  return { write, definitions }
}

interface Fields {
  /** A name may stand here several times, with all that is said of it. */
  readonly described: ReadonlySet<readonly [name: string, schema: unknown]>
  readonly required: ReadonlySet<string>
}

const noFields: Fields = { described: new Set(), required: new Set() }

const requiredByEach = ([first = noFields, ...others]: ReadonlyArray<Fields>) =>
  [...first.required].filter((name) => others.every(({ required }) => required.has(name)))

/** Also those of which only alternatives speak, or what the schema refers to. */
const fieldsOf = (root: Node): Fields => {
  const known = new Map<Node, Fields>()
  const find = (schema: unknown): Fields => {
    if (!isRecord(schema)) return noFields
    const earlier = known.get(schema)
    if (earlier) return earlier
    // It may hold itself.
    known.set(schema, noFields)
    const { properties, required, allOf, anyOf, oneOf, $ref } = renewed(schema)
    const own = { described: new Set(Object.entries(membersOf(properties))), required: new Set(textsIn(required)) }
    const all = [own, find(findIn(root, $ref)), ...listIn(allOf).map(find)]
    const alternatives = [anyOf, oneOf].map((list) => listIn(list).map(find))
    const fields = {
      described: new Set([...all, ...alternatives.flat()].flatMap(({ described }) => [...described])),
      required: new Set([...all.flatMap((each) => [...each.required]), ...alternatives.flatMap(requiredByEach)]),
    }
    known.set(schema, fields)
    return fields
  }
  return find(root)
}

const anyOf = (schemas: ReadonlyArray<unknown>): unknown => {
  const different = [...new Map(schemas.map((schema) => [JSON.stringify(schema), schema])).values()]
  return different.length === 1 ? different[0] : { anyOf: different }
}

/** No provider takes these for all arguments together. */
const notAtTop = [...combiners, "$ref", "not", "enum", "required"]

export const plainArguments = (schema: JsonObject) => {
  const { described, required } = fieldsOf(schema)
  const { write, definitions } = makeWriter(schema)
  const byName = Map.groupBy(described, ([name]) => name)
  const properties = Object.fromEntries(
    [...byName].map(([name, all]) => [name, anyOf(all.map(([, property]) => write(property)))]),
  )
  return {
    ...membersOf(write(without(schema, ...notAtTop, "properties"))),
    type: "object" as const,
    properties,
    ...(required.size > 0 && { required: [...required] }),
    ...(Object.keys(definitions).length > 0 && { $defs: definitions }),
  }
}
