import { Schema } from "effect"

/** Asks the provider to keep the prompt up to here. */
export class CacheHint extends Schema.Class<CacheHint>("LLM.CacheHint")({
  type: Schema.Literals(["ephemeral", "persistent"]),
  ttlSeconds: Schema.optional(Schema.Finite),
}) {}

/** Which parts of a request get a hint. */
export const CachePolicyObject = Schema.Struct({
  /** The last tool. */
  tools: Schema.optional(Schema.Boolean),
  /** The last system part. */
  system: Schema.optional(Schema.Boolean),
  /** `tail` counts messages from the end. */
  messages: Schema.optional(
    Schema.Union([
      Schema.Literals(["latest-user-message", "latest-assistant"]),
      Schema.Struct({ tail: Schema.Finite }),
    ]),
  ),
  ttlSeconds: Schema.optional(Schema.Finite),
})
export type CachePolicyObject = typeof CachePolicyObject.Type

/** No policy means "auto". */
export const CachePolicy = Schema.Union([Schema.Literals(["auto", "none"]), CachePolicyObject])
export type CachePolicy = typeof CachePolicy.Type
