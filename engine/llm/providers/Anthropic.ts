import { ProviderID } from "../identifiers.ts"
import * as AnthropicMessages from "../protocols/AnthropicMessages.ts"
import { withKeyIn } from "./Facade.ts"

export const id = ProviderID.make("anthropic")

export const routes = [AnthropicMessages.route] as const

export const configure = withKeyIn("x-api-key", "ANTHROPIC_API_KEY", id, AnthropicMessages.route)

export const provider = configure()
export const { model } = provider
