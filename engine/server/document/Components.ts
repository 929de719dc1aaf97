/** The named schemas of a document. Two of them that say the same become one. */
import { type JsonSchema, referencedIn, referenceTo } from "./JsonSchema.ts"

export interface OpenApiDocument {
  readonly paths: Record<string, Record<string, unknown>>
  readonly components: { schemas: Record<string, JsonSchema>; securitySchemes?: unknown }
  readonly [key: string]: unknown
}

type Schemas = Readonly<Record<string, JsonSchema>>

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === "object" && value !== null

const withoutCounter = (name: string) => name.replace(/_?\d+$/, "")

/** What a schema says, as text: descriptions and the order of its members don't count. */
const canonical = (value: unknown, schemas: Schemas): unknown => {
  if (Array.isArray(value)) return value.map((each) => canonical(each, schemas))
  if (!isRecord(value)) return value
  const name = referencedIn(value as JsonSchema)
  if (name !== undefined) return referenceTo(withoutCounter(name) in schemas ? withoutCounter(name) : name)
  const members = Object.entries(value).filter(([key]) => key !== "description")
  return Object.fromEntries(
    members.toSorted(([one], [other]) => (one < other ? -1 : 1)).map(([key, each]) => [key, canonical(each, schemas)]),
  )
}

const saysTheSame = (one: string, other: string, schemas: Schemas) =>
  JSON.stringify(canonical(schemas[one], schemas)) === JSON.stringify(canonical(schemas[other], schemas))

const visit = (value: unknown, see: (record: Record<string, unknown>) => void): void => {
  if (!isRecord(value)) return
  see(value)
  for (const each of Object.values(value)) visit(each, see)
}

export const refersTo = (tree: unknown, component: string): boolean => {
  let found = false
  visit(tree, (schema) => (found ||= referencedIn(schema as JsonSchema) === component))
  return found
}

const replaceBy = (document: OpenApiDocument, names: ReadonlyMap<string, string>) => {
  visit([document.paths, document.components], (schema) => {
    const name = names.get(referencedIn(schema as JsonSchema) ?? "")
    if (name !== undefined) schema["$ref"] = referenceTo(name).$ref
  })
  for (const name of names.keys()) delete document.components.schemas[name]
}

/** The schemas of errors are named for the form in which they travel. */
const withoutForm = (name: string) => name.replace(/Encoded$/, "")

/** "SyncEvent.session.updated" becomes "SyncEventSessionUpdated". */
export const componentTypeName = (name: string): string =>
  name.includes(".")
    ? name
        .split(".")
        .filter((part) => !/^\d+$/.test(part))
        .map((part) => part.slice(0, 1).toUpperCase() + part.slice(1))
        .join("")
    : name

/** Names without dots, which many programming languages don't allow. */
export const normalizeComponentNames = (document: OpenApiDocument): void => {
  const { schemas } = document.components
  const renamed = new Map<string, string>()
  for (const name of Object.keys(schemas)) {
    const typeName = componentTypeName(withoutForm(name))
    if (typeName === name || (typeName in schemas && !saysTheSame(name, typeName, schemas))) continue
    schemas[typeName] ??= schemas[name]!
    renamed.set(name, typeName)
  }
  replaceBy(document, renamed)
}

/** A schema that was met twice has a copy with a number behind its name. */
export const collapseDuplicateComponents = (document: OpenApiDocument): void => {
  const { schemas } = document.components
  const copies = Object.keys(schemas).flatMap((name) => {
    const original = withoutCounter(name)
    return original !== name && original in schemas && saysTheSame(name, original, schemas)
      ? [[name, original] as const]
      : []
  })
  replaceBy(document, new Map(copies))
}
