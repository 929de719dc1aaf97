import { expect, it } from "vitest"
import { readFileSync } from "node:fs"
import type { OpenApiDocument } from "./Components.ts"
import { openapi } from "./PublicApi.ts"
import { clientSource } from "./scripts/clientSource.ts"
import { openServer } from "../testing/openServer.ts"
import type { JsonSchema } from "./JsonSchema.ts"
import { referencedIn } from "./JsonSchema.ts"

interface Operation {
  readonly operationId: string
  readonly parameters: ReadonlyArray<{ name: string; in: string; required: boolean; schema: JsonSchema }>
  readonly requestBody?: { readonly content: Readonly<Record<string, { readonly schema: JsonSchema }>> }
}

interface Document {
  readonly paths: Readonly<Record<string, Readonly<Record<string, Operation>>>>
  readonly components: { readonly schemas: Readonly<Record<string, JsonSchema>> }
}

const texts: Readonly<Record<string, string>> = { workspace: "", directory: "", path: "tessaret.json" }

/** A value as the schema describes it, with every field that it may have. */
const example = (schema: JsonSchema, schemas: Document["components"]["schemas"], depth = 0): unknown => {
  const next = (each: JsonSchema) => example(each, schemas, depth + 1)
  const name = referencedIn(schema)
  if (name !== undefined) return next(schemas[name]!)
  const { type, properties = {}, required = [], items, anyOf, allOf, pattern, minimum } = schema
  if (schema["enum"]) return (schema["enum"] as ReadonlyArray<unknown>)[0]
  const [first] = anyOf ?? allOf ?? []
  if (first) return next(first)
  if (type === "object") {
    const wanted = Object.entries(properties).filter(([key]) => depth < 4 || (required as Array<string>).includes(key))
    return Object.fromEntries(wanted.map(([key, each]) => [key, next(each)]))
  }
  if (type === "array") return items ? [next(items)] : []
  if (type === "string") return typeof pattern === "string" ? `${pattern.replace(/\W/g, "")}_1` : "text"
  if (type === "boolean") return true
  return type === "null" ? null : Math.max(1, (minimum as number) ?? 1)
}

/** These have no end, end everything, or want a path of another kind. */
const skipped = /event$|subscribe|dispose|file\.list/

it("every request that the published document describes fits its route", async () => {
  await using engine = await openServer([[() => true, "Fine."]])
  const headers = { "x-tessaret-directory": encodeURIComponent(engine.folder()), "content-type": "application/json" }
  const { paths, components } = (await (await fetch(`${engine.baseUrl}/doc`)).json()) as Document
  const misfits: Array<unknown> = []
  // The configuration comes last: an invented one is of little use to the others.
  for (const [path, operations] of Object.entries(paths).toReversed()) {
    for (const [method, { operationId, parameters, requestBody }] of Object.entries(operations)) {
      if (skipped.test(operationId)) continue
      const url = new URL(path, engine.baseUrl)
      for (const { name, in: place, schema } of parameters) {
        const value = `${texts[name] ?? example(schema, components.schemas)}`
        if (place === "path") url.pathname = decodeURIComponent(url.pathname).replace(`{${name}}`, value)
        else url.searchParams.set(name, value)
      }
      const schema = requestBody?.content["application/json"]?.schema
      const body = schema ? { body: JSON.stringify(example(schema, components.schemas)) } : {}
      const response = await fetch(url, { method: method.toUpperCase(), headers, ...body })
      const text = await response.text()
      // Anything else than a complaint about the request's form.
      if (text.includes('"kind"') || response.status >= 500) misfits.push([operationId, response.status, text])
    }
  }
  expect(misfits).toEqual([])
})

it("the client is the one that the document gives", () => {
  const written = readFileSync(new URL("../../client/operations.ts", import.meta.url), "utf8")
  const withoutLayout = (source: string) => source.replaceAll(/[\s,;|()]/g, "")
  const source = clientSource(openapi() as unknown as OpenApiDocument)
  expect(withoutLayout(written), "run engine/server/document/scripts/writeClient.ts").toBe(withoutLayout(source))
})
