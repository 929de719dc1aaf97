/*
 * Describes a model and what it brings to requests. `Model` is a plain class rather than a schema
 * class because it holds a live `Route`; `ModelSchema` lets schemas such as that of a request
 * contain it all the same. Models are made and changed through the static methods, which all end
 * in the private constructor, where ids, defaults and compatibility are turned into their checked
 * forms.
 */
import { Schema } from "effect"
import { ModelID, ProviderID } from "./identifiers.ts"
import { GenerationOptions, HttpOptions, ProviderOptions } from "./Options.ts"
import type { Route } from "./route/Route.ts"

/** In tokens. */
export class ModelLimits extends Schema.Class<ModelLimits>("LLM.ModelLimits")({
  context: Schema.optional(Schema.Finite),
  output: Schema.optional(Schema.Finite),
}) {}

/** What a model brings to each of its requests. */
export class ModelDefaults extends Schema.Class<ModelDefaults>("LLM.ModelDefaults")({
  limits: Schema.optional(ModelLimits),
  generation: Schema.optional(GenerationOptions),
  providerOptions: Schema.optional(ProviderOptions),
  http: Schema.optional(HttpOptions),
}) {}

export const ModelToolSchemaCompatibility = Schema.Literals(["gemini", "moonshot"])
export type ModelToolSchemaCompatibility = typeof ModelToolSchemaCompatibility.Type

/** The dialects that a model needs. */
export class ModelCompatibility extends Schema.Class<ModelCompatibility>("LLM.ModelCompatibility")({
  toolSchema: Schema.optional(ModelToolSchemaCompatibility),
}) {}

/**
 * Plain strings and plain option objects will do here; the constructor brands and checks them. A
 * `Model` fits this shape too.
 */
export interface ModelInput {
  readonly id: string
  readonly provider: string
  readonly route: Route
  readonly defaults?: ConstructorParameters<typeof ModelDefaults>[0] | undefined
  readonly compatibility?: ConstructorParameters<typeof ModelCompatibility>[0] | undefined
}

/** A model together with the route to it. */
export class Model {
  readonly id: ModelID
  readonly provider: ProviderID
  readonly route: Route
  readonly defaults: ModelDefaults | undefined
  readonly compatibility: ModelCompatibility | undefined

  private constructor({ id, provider, route, defaults, compatibility }: ModelInput) {
    this.id = ModelID.make(id)
    this.provider = ProviderID.make(provider)
    this.route = route
    // Absent defaults stay absent instead of becoming an empty record. Given ones are validated,
    // so a context limit of "large" throws here and no model results.
    this.defaults = defaults && ModelDefaults.make(defaults)
    this.compatibility = compatibility && ModelCompatibility.make(compatibility)
  }

  static make(input: ModelInput): Model {
    return new Model(input)
  }

  static input({ id, provider, route, defaults, compatibility }: Model): ModelInput {
    // Names the fields one by one, so that nothing else a model may carry gets into the input.
    return { id, provider, route, defaults, compatibility }
  }

  /** A field that the patch names is replaced even by nothing. */
  static update(model: Model, patch: Partial<ModelInput>): Model {
    // An empty patch returns the same model. Otherwise the patch is laid over the old fields: `{
    // defaults: undefined }` clears the defaults, while leaving the key out keeps them.
    return Object.keys(patch).length > 0 ? Model.make({ ...Model.input(model), ...patch }) : model
  }
}

/**
 * Accepts only real instances, by `instanceof`. It converts nothing, so a model read from JSON, or
 * a spread copy of one, is refused with "LLM.Model" as what was expected.
 */
export const ModelSchema = Schema.declare((value): value is Model => value instanceof Model, { expected: "LLM.Model" })
