/** The arguments of a plugin's tool: schemas of zod, or pieces of JSON Schema. */
import { type JsonSchema, Predicate, Schema } from "effect"
import { z } from "zod"
import { plainArguments } from "../../llm/toolSchema/plainArguments.ts"

type Arguments = Readonly<Record<string, unknown>>

export interface PluginSchema {
  readonly parameters: Schema.Top & Schema.ConstraintDecoder<unknown>
  readonly jsonSchema: JsonSchema.JsonSchema
}

/** Checks have the first mark of a schema, too. */
const isZod = (value: unknown): value is z.ZodType => Predicate.isObject(value) && "_zod" in value && "meta" in value

const schemasIn = (value: unknown): ReadonlyArray<z.ZodType> => {
  if (isZod(value)) return [value]
  return Predicate.isObjectOrArray(value) ? Object.values(value).filter(isZod) : []
}

/** The schemas that another is made of. */
const partsOf = ({ _zod: { def } }: z.ZodType): ReadonlyArray<z.ZodType> =>
  "getter" in def && typeof def.getter === "function"
    ? schemasIn(def.getter())
    : Object.values(def).flatMap((member: unknown) => schemasIn(member))

/** A plugin has its own copy of the library, which alone knows what the plugin says of its schemas. */
const descriptionsIn = (root: z.ZodType) => {
  const descriptions = z.registry<Record<string, unknown>>()
  const seen = new Set<z.ZodType>()
  const visit = (schema: z.ZodType): void => {
    if (seen.has(schema)) return
    seen.add(schema)
    const own = schema.meta()
    if (own) descriptions.add(schema, own)
    partsOf(schema).forEach(visit)
  }
  visit(root)
  return descriptions
}

const fromZod = (args: Readonly<Record<string, z.ZodType>>): PluginSchema => {
  const whole = z.object(args)
  const jsonSchema = plainArguments(
    z.toJSONSchema(whole, { io: "input", target: "draft-7", metadata: descriptionsIn(whole) }),
  )
  const fits = (value: unknown) => whole.safeParse(value).success
  return { parameters: Schema.Unknown.check(Schema.makeFilter(fits)), jsonSchema }
}

const isJsonSchema = (value: unknown) => typeof value === "boolean" || Predicate.isObject(value)

const fromFragments = (args: Arguments): PluginSchema => {
  const properties = Object.fromEntries(Object.entries(args).filter(([, value]) => isJsonSchema(value)))
  return {
    parameters: Schema.Unknown,
    jsonSchema: plainArguments({ properties, required: Object.keys(properties) }),
  }
}

const areAllZod = (args: Arguments): args is Readonly<Record<string, z.ZodType>> => Object.values(args).every(isZod)

export const pluginSchema = (args: Arguments): PluginSchema => (areAllZod(args) ? fromZod(args) : fromFragments(args))
