/** What is known of an HTTP call that failed. Everything here has been stripped of secrets. */
import { Schema } from "effect"

const Texts = Schema.Record(Schema.String, Schema.String)

export class HttpRequestDetails extends Schema.Class<HttpRequestDetails>("LLM.HttpRequestDetails")({
  method: Schema.String,
  url: Schema.String,
  headers: Texts,
}) {}

export class HttpResponseDetails extends Schema.Class<HttpResponseDetails>("LLM.HttpResponseDetails")({
  status: Schema.Finite,
  headers: Texts,
}) {}

/** The maps hold a value for each kind of limit, such as requests or tokens. */
export class HttpRateLimitDetails extends Schema.Class<HttpRateLimitDetails>("LLM.HttpRateLimitDetails")({
  retryAfterMs: Schema.optional(Schema.Finite),
  limit: Schema.optional(Texts),
  remaining: Schema.optional(Texts),
  /** As the provider writes it. */
  reset: Schema.optional(Texts),
}) {}

export class HttpContext extends Schema.Class<HttpContext>("LLM.HttpContext")({
  request: HttpRequestDetails,
  response: Schema.optional(HttpResponseDetails),
  /** Possibly cut short, as `bodyTruncated` tells. */
  body: Schema.optional(Schema.String),
  bodyTruncated: Schema.optional(Schema.Boolean),
  requestId: Schema.optional(Schema.String),
  rateLimit: Schema.optional(HttpRateLimitDetails),
}) {}
