/** The models that client packages declare, with what they say of them. */
import { readFileSync } from "node:fs"
import { fileURLToPath } from "node:url"
import type { Model } from "../CataluxDocument.ts"

export type Capabilities = Omit<Model, "id" | "name" | "limit" | "cost">

const declarationsOf = (name: string) =>
  readFileSync(fileURLToPath(import.meta.resolve(name)).replace(/\.m?js$/, ".d.ts"), "utf8")

/** The entries of a table in a package's declarations: the id of each model and what stands there. */
export const tableIn = (name: string, table: string): ReadonlyArray<readonly [id: string, entry: string]> => {
  const [, body = ""] = declarationsOf(name).split(new RegExp(`^declare const ${table}: \\{$`, "m"))
  const entries = body.slice(0, body.search(/^\};$/m)).split(/^ {2}(?=\S.*: )/m)
  return entries.flatMap((entry) => {
    const [, quoted, plain] = /^(?:readonly )?(?:'([^']+)'|([\w$]+)): /.exec(entry) ?? []
    const id = quoted ?? plain
    return id ? [[id, entry] as const] : []
  })
}

/** The members of a union of texts. */
export const unionIn = (name: string, type: string): ReadonlyArray<string> => {
  const [, union = ""] = new RegExp(`^type ${type} = (.*)$`, "m").exec(declarationsOf(name)) ?? []
  return [...union.matchAll(/'([^']+)'/g)].map(([, id]) => id!)
}

/** A list of texts within a declaration. */
export const listIn = (name: string, field: string): ReadonlyArray<string> => {
  const [, list = ""] =
    new RegExp(`^ {2}readonly ${field}: readonly \\[(.*)\\];$`, "m").exec(declarationsOf(name)) ?? []
  return [...list.matchAll(/"([^"]+)"/g)].map(([, id]) => id!)
}

interface Told {
  readonly inputs?: { readonly image?: unknown; readonly audio?: unknown }
  readonly tools?: { readonly usage?: unknown }
  readonly reasoning?: {
    readonly support?: unknown
    readonly efforts?: ReadonlyArray<string> | undefined
    readonly budget?: unknown
    readonly minBudget?: number | undefined
    readonly maxBudget?: number | undefined
  }
  readonly sampling?: false | { readonly temperature?: unknown }
}

/** "Under conditions" is enough, "unknown" isn't. */
const isTrue = (support: unknown) => support === true || typeof support === "object"

const reasoningOptions = ({ efforts = [], budget, minBudget, maxBudget }: NonNullable<Told["reasoning"]>) => {
  if (efforts.length > 0) return [{ type: "effort" as const, values: efforts }]
  if (!isTrue(budget) && maxBudget === undefined) return undefined
  return [
    {
      type: "budget_tokens" as const,
      ...(minBudget !== undefined && { min: minBudget }),
      ...(maxBudget !== undefined && { max: maxBudget }),
    },
  ]
}

/** In the form of the catalogue. The models that read pictures read PDF documents, too, at the makers concerned. */
export const asCapabilities = ({ inputs, tools, reasoning, sampling }: Told): Capabilities => {
  const reads = [
    "text",
    ...(isTrue(inputs?.image) ? ["image", "pdf"] : []),
    ...(isTrue(inputs?.audio) ? ["audio"] : []),
  ]
  const options = reasoning && isTrue(reasoning.support) ? reasoningOptions(reasoning) : undefined
  return {
    attachment: reads.length > 1,
    reasoning: isTrue(reasoning?.support),
    temperature: Boolean(sampling) && isTrue(sampling && sampling.temperature),
    tool_call: isTrue(tools?.usage),
    modalities: { input: reads, output: ["text"] },
    ...(options && { reasoning_options: options }),
  }
}

const listOf = (text: string) => [...text.matchAll(/"([^"]+)"/g)].map(([, member]) => member!)

/** The same from an entry of a table, for models of which the package tells nothing else. */
export const describe = (entry: string, reads: { readonly image?: boolean } = {}): Capabilities => {
  const [, efforts = ""] = /(?:reasoningEfforts|thinkingLevels): readonly \[([^\]]*)\]/.exec(entry) ?? []
  return asCapabilities({
    inputs: { image: reads.image ?? /\bimage: true/.test(entry) },
    tools: { usage: !/(?:unctionTools|\btools): false/.test(entry) },
    reasoning: { support: efforts !== "", efforts: listOf(efforts) },
    sampling: { temperature: !/\b(?:temperature|sampling): false/.test(entry) },
  })
}
