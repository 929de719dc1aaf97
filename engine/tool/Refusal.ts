import { Schema } from "effect"

/** Why a tool doesn't do what a model asked for, in words that help the model. */
export class Refusal extends Schema.TaggedError<Refusal>()("Refusal", { message: Schema.String }) {}
