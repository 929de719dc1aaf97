/** Modal's own list of models. What it leaves open comes from the catalogue's entry of the same model. */
import { Effect, Schema } from "effect"
import { askProvider } from "../../foundation/login/askProvider.ts"
import { LoginError } from "../../foundation/login/LoginError.ts"
import { defaultPackage } from "../../provider/client/clientPackages.ts"
import * as ModelV2 from "../../provider/ModelV2.ts"
import type * as ProviderV1 from "../../provider/ProviderV1.ts"
import * as ProviderV2 from "../../provider/ProviderV2.ts"

const { Boolean, Finite, Literal, Literals, NullOr, String, Struct, Union, optional } = Schema

const list = <S extends Schema.Top>(item: S) => optional(Schema.Array(item))

const Price = optional(Union([Finite, String]))

const Item = Struct({
  id: String,
  base_model_id: optional(String),
  hugging_face_id: optional(String),
  name: optional(String),
  input_modalities: list(String),
  output_modalities: list(String),
  context_length: optional(Finite),
  max_output_length: optional(Finite),
  pricing: optional(Struct({ prompt: Price, completion: Price, input_cache_read: Price })),
  supported_sampling_parameters: list(String),
  supported_features: list(String),
  reasoning_options: list(Struct({ type: Literal("effort"), values: Schema.Array(NullOr(String)) })),
  interleaved: optional(
    Union([Boolean, Struct({ field: Literals(["reasoning", "reasoning_content", "reasoning_details"]) })]),
  ),
})
type Item = typeof Item.Type

const decode = Schema.decodeUnknownEffect(Struct({ data: Schema.Array(Item) }))

type Models = ProviderV1.Info["models"]
type Template = ProviderV1.Model | undefined

/** Per million tokens, from the price of one. */
export const price = (value: number | string | undefined, fallback: number): number => {
  const number = typeof value === "string" && !value.trim() ? Number.NaN : Number(value)
  // Without the digits that only the multiplication brings in.
  return Number.isFinite(number) ? Number((number * 1_000_000).toPrecision(12)) : fallback
}

const modalitiesOf = (
  names: ReadonlyArray<string> | undefined,
  otherwise: ProviderV1.Model["capabilities"]["input"] = {
    text: true,
    audio: false,
    image: false,
    video: false,
    pdf: false,
  },
) => {
  if (!names) return otherwise
  const has = (name: string) => names.includes(name)
  return { text: has("text"), audio: has("audio"), image: has("image"), video: has("video"), pdf: has("pdf") }
}

const capabilitiesOf = (item: Item, template: Template): ProviderV1.Model["capabilities"] => {
  const known = template?.capabilities
  const { supported_features: features, input_modalities: inputs } = item
  return {
    temperature: item.supported_sampling_parameters?.includes("temperature") ?? known?.temperature ?? false,
    reasoning: features?.includes("reasoning") ?? known?.reasoning ?? false,
    attachment: inputs?.some((name) => name !== "text") ?? known?.attachment ?? false,
    toolcall: features?.includes("tools") ?? known?.toolcall ?? true,
    input: modalitiesOf(inputs, known?.input),
    output: modalitiesOf(item.output_modalities, known?.output),
    interleaved: item.interleaved ?? known?.interleaved ?? false,
  }
}

const costOf = ({ pricing }: Item, known: ProviderV1.Cost | undefined): ProviderV1.Cost => ({
  input: price(pricing?.prompt, known?.input ?? 0),
  output: price(pricing?.completion, known?.output ?? 0),
  cache: { read: price(pricing?.input_cache_read, known?.cache.read ?? 0), write: known?.cache.write ?? 0 },
})

const variantsOf = ({ reasoning_options: options }: Item, template: Template) => {
  const efforts = options?.flatMap(({ values }) => values.map((value) => value ?? "none"))
  return efforts
    ? Object.fromEntries(efforts.map((effort) => [effort, { reasoningEffort: effort }]))
    : template?.variants
}

const modelOf = (item: Item, url: string, existing: Models): ProviderV1.Model => {
  const template: Template = existing[item.base_model_id ?? item.hugging_face_id ?? item.id]
  const variants = variantsOf(item, template)
  return {
    id: ModelV2.ID.make(item.id),
    providerID: ProviderV2.ID.make("modal"),
    name: item.name ?? template?.name ?? item.id,
    ...(template?.family !== undefined && { family: template.family }),
    api: { id: item.id, url, npm: template?.api.npm ?? defaultPackage },
    status: template?.status ?? "active",
    headers: { ...template?.headers },
    options: { ...template?.options },
    cost: costOf(item, template?.cost),
    limit: {
      context: item.context_length ?? template?.limit.context ?? 0,
      ...(template?.limit.input !== undefined && { input: template.limit.input }),
      output: item.max_output_length ?? template?.limit.output ?? 0,
    },
    capabilities: capabilitiesOf(item, template),
    release_date: template?.release_date ?? "",
    ...(variants && { variants }),
  }
}

export const get = Effect.fnUntraced(function* (baseURL: string, key: string, existing: Models) {
  const address = `${baseURL.replace(/\/+$/, "")}/models`
  const headers = { authorization: `Bearer ${key}` }
  const { ok, status, fields } = yield* askProvider(address, { headers, patience: 3000 })
  if (!ok) return yield* new LoginError({ message: `Failed to fetch Modal models: ${status}` })
  const { data } = yield* decode(fields)
  return Object.fromEntries(data.map((item) => [item.id, modelOf(item, baseURL, existing)]))
})
