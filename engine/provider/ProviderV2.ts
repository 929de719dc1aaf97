/** Providers of models, as the newer generation of the engine describes them. */
import { Schema } from "effect"

const schema = Schema.String.pipe(Schema.brand("ProviderV2.ID"))

/** Any text can name a provider. These are well known. */
export const ID = Object.assign(schema, {
  tessaret: schema.make("tessaret"),
  anthropic: schema.make("anthropic"),
  openai: schema.make("openai"),
  google: schema.make("google"),
  googleVertex: schema.make("google-vertex"),
  githubCopilot: schema.make("github-copilot"),
  amazonBedrock: schema.make("amazon-bedrock"),
  azure: schema.make("azure"),
  openrouter: schema.make("openrouter"),
  mistral: schema.make("mistral"),
  gitlab: schema.make("gitlab"),
})
export type ID = typeof schema.Type
