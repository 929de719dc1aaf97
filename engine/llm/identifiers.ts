/** The names by which models, routes and the blocks of a stream are told apart. */
import { Schema } from "effect"

/** Through whom a model is reached: "openai", "amazon-bedrock". */
export const ProviderID = Schema.String.pipe(Schema.brand("LLM.ProviderID"))
export type ProviderID = typeof ProviderID.Type

/** What the provider itself calls the model. */
export const ModelID = Schema.String.pipe(Schema.brand("LLM.ModelID"))
export type ModelID = typeof ModelID.Type

export const RouteID = Schema.String.pipe(Schema.brand("LLM.RouteID"))
export type RouteID = typeof RouteID.Type

export const ProtocolID = Schema.String.pipe(Schema.brand("LLM.ProtocolID"))
export type ProtocolID = typeof ProtocolID.Type

/** One text or reasoning block of a stream. */
export const ContentBlockID = Schema.String.pipe(Schema.brand("LLM.ContentBlockID"))
export type ContentBlockID = typeof ContentBlockID.Type
export const contentBlockID = (id: string): ContentBlockID => id as ContentBlockID

export const ToolCallID = Schema.String.pipe(Schema.brand("LLM.ToolCallID"))
export type ToolCallID = typeof ToolCallID.Type
export const toolCallID = (id: string): ToolCallID => id as ToolCallID
