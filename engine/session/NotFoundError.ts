import { Schema } from "effect"

/** A stored record that was asked for isn't there. */
export class NotFoundError extends Schema.TaggedError<NotFoundError>()("NotFoundError", { message: Schema.String }) {}
