import { Schema } from "effect"

/** Nothing of the prompt is stored. Whoever sent it can mend it. */
export class RefusedPrompt extends Schema.TaggedError<RefusedPrompt>()("RefusedPrompt", { message: Schema.String }) {}
