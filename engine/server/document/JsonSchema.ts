/** Schemas as they stand in a published document, and the questions that its makers ask them. */
export interface JsonSchema {
  $ref?: string
  type?: string | Array<string>
  description?: string
  properties?: Record<string, JsonSchema>
  additionalProperties?: JsonSchema | boolean
  items?: JsonSchema
  prefixItems?: Array<JsonSchema>
  anyOf?: Array<JsonSchema>
  oneOf?: Array<JsonSchema>
  allOf?: Array<JsonSchema>
  [key: string]: unknown
}

const componentPrefix = "#/components/schemas/"

export const referenceTo = (component: string): JsonSchema => ({ $ref: componentPrefix + component })

export const referencedIn = ({ $ref }: JsonSchema): string | undefined =>
  $ref?.startsWith(componentPrefix) ? $ref.slice(componentPrefix.length) : undefined

/** The members of a union, and those of the unions in it. */
export const flattenOptions = ({ anyOf, oneOf }: JsonSchema): ReadonlyArray<JsonSchema> =>
  (anyOf ?? oneOf ?? []).flatMap((member) => (member.anyOf || member.oneOf ? flattenOptions(member) : [member]))

const isNull = ({ type }: JsonSchema) => type === "null"

export const nullable = (schema: JsonSchema): JsonSchema =>
  flattenOptions(schema).some(isNull) ? schema : { anyOf: [schema, { type: "null" }] }

const isBareObject = ({ type, properties, additionalProperties }: JsonSchema) =>
  type === "object" && properties === undefined && additionalProperties === undefined

const isBareArray = ({ type, items, prefixItems }: JsonSchema) =>
  type === "array" && items === undefined && prefixItems === undefined

/** Any value that isn't plain is written as a union of these two. */
const isAnyObject = (options: ReadonlyArray<JsonSchema>) =>
  options.length === 2 && options.some(isBareObject) && options.some(isBareArray)

const stripUnion = (schema: JsonSchema): JsonSchema => {
  const options = schema.anyOf ?? schema.oneOf
  if (!options) return schema
  const members = flattenOptions(schema).filter((member) => !isNull(member))
  const [only] = members
  if (only && members.length === 1) return stripOptionalNull(only)
  const stripped = members.map(stripOptionalNull)
  return { ...schema, ...(schema.anyOf && { anyOf: stripped }), ...(schema.oneOf && { oneOf: stripped }) }
}

const stripParts = (schema: JsonSchema): JsonSchema => {
  const { allOf, prefixItems, items, properties, additionalProperties, ...rest } = schema
  const constraints = allOf?.map(stripOptionalNull)
  return {
    ...rest,
    ...(constraints && (schema.type ? Object.assign({}, ...constraints) : { allOf: constraints })),
    ...(prefixItems && !items && { prefixItems }),
    ...(items && { items: stripOptionalNull(items) }),
    ...(properties && {
      properties: Object.fromEntries(Object.entries(properties).map(([name, each]) => [name, stripOptionalNull(each)])),
    }),
    ...(additionalProperties !== undefined && {
      additionalProperties:
        typeof additionalProperties === "object" ? stripOptionalNull(additionalProperties) : additionalProperties,
    }),
  }
}

/** An optional value is written as one that may be null, which clients would have to send. */
export const stripOptionalNull = (schema: JsonSchema): JsonSchema => {
  const { allOf, ...rest } = schema
  if (allOf?.length === 1) return stripOptionalNull({ ...rest, ...allOf[0] })
  if (isAnyObject(schema.anyOf ?? schema.oneOf ?? [])) return { type: "object", properties: {} }
  const options = schema.anyOf ?? schema.oneOf
  const united = stripUnion(schema)
  return options && !united.anyOf && !united.oneOf ? united : stripParts(united)
}
