import { Schema } from "effect"
import { ProtocolID, RouteID } from "./identifiers.ts"
import { ModelSchema } from "./Model.ts"
import { JsonObject } from "./Options.ts"

/** What would be sent for a request, to look at without sending it. */
export class PreparedRequest extends Schema.Class<PreparedRequest>("LLM.PreparedRequest")({
  id: Schema.String,
  route: RouteID,
  protocol: ProtocolID,
  model: ModelSchema,
  /** As the provider expects it. */
  body: Schema.Unknown,
  metadata: Schema.optional(JsonObject),
}) {}
