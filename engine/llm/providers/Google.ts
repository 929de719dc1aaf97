import { ProviderID } from "../identifiers.ts"
import * as Gemini from "../protocols/Gemini.ts"
import { withKeyIn } from "./Facade.ts"

export const id = ProviderID.make("google")

export const routes = [Gemini.route] as const

export const configure = withKeyIn("x-goog-api-key", "GOOGLE_GENERATIVE_AI_API_KEY", id, Gemini.route)

export const provider = configure()
export const { model } = provider
