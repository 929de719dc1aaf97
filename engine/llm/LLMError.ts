/** Every failure of a model call is one `LLMError`, whose reason says what went wrong whoever the provider is. */
import { Schema } from "effect"
import { ProviderMetadata } from "./Content.ts"
import { HttpContext, HttpRateLimitDetails } from "./HttpContext.ts"
import { ModelID, ProviderID, RouteID } from "./identifiers.ts"
import { JsonObject } from "./Options.ts"

/** The prompt does not fit the model's context. */
export const ProviderFailureClassification = Schema.Literals(["context-overflow"])
export type ProviderFailureClassification = typeof ProviderFailureClassification.Type

const told = { message: Schema.String, providerMetadata: Schema.optional(ProviderMetadata) }
const answered = { ...told, http: Schema.optional(HttpContext) }

/** The request cannot be served as it is. */
export class InvalidRequest extends Schema.TaggedClass<InvalidRequest>("LLM.Error.InvalidRequest")("InvalidRequest", {
  ...answered,
  parameter: Schema.optional(Schema.String),
  classification: Schema.optional(ProviderFailureClassification),
}) {
  get retryable() {
    return false
  }
}

export class NoRoute extends Schema.TaggedClass<NoRoute>("LLM.Error.NoRoute")("NoRoute", {
  route: RouteID,
  provider: ProviderID,
  model: ModelID,
}) {
  get retryable() {
    return false
  }
  get message() {
    return `No LLM route for ${this.provider}/${this.model} using ${this.route}`
  }
}

export class Authentication extends Schema.TaggedClass<Authentication>("LLM.Error.Authentication")("Authentication", {
  ...answered,
  kind: Schema.Literals(["missing", "invalid", "expired", "insufficient-permissions", "unknown"]),
}) {
  get retryable() {
    return false
  }
}

export class RateLimit extends Schema.TaggedClass<RateLimit>("LLM.Error.RateLimit")("RateLimit", {
  ...answered,
  retryAfterMs: Schema.optional(Schema.Finite),
  rateLimit: Schema.optional(HttpRateLimitDetails),
}) {
  get retryable() {
    return true
  }
}

export class QuotaExceeded extends Schema.TaggedClass<QuotaExceeded>("LLM.Error.QuotaExceeded")(
  "QuotaExceeded",
  answered,
) {
  get retryable() {
    return false
  }
}

export class ContentPolicy extends Schema.TaggedClass<ContentPolicy>("LLM.Error.ContentPolicy")(
  "ContentPolicy",
  answered,
) {
  get retryable() {
    return false
  }
}

export class ProviderInternal extends Schema.TaggedClass<ProviderInternal>("LLM.Error.ProviderInternal")(
  "ProviderInternal",
  { ...answered, status: Schema.Finite, retryAfterMs: Schema.optional(Schema.Finite) },
) {
  get retryable() {
    return true
  }
}

/** The call did not come through. `kind` names the step that failed. */
export class Transport extends Schema.TaggedClass<Transport>("LLM.Error.Transport")("Transport", {
  message: Schema.String,
  kind: Schema.optional(Schema.String),
  url: Schema.optional(Schema.String),
  http: Schema.optional(HttpContext),
}) {
  get retryable() {
    return false
  }
}

/** The answer cannot be understood. `raw` is what it stumbled over. */
export class InvalidProviderOutput extends Schema.TaggedClass<InvalidProviderOutput>("LLM.Error.InvalidProviderOutput")(
  "InvalidProviderOutput",
  {
    ...told,
    route: Schema.optional(Schema.String),
    raw: Schema.optional(Schema.String),
    /** The answer broke off, and may come whole another time. */
    incomplete: Schema.optional(Schema.Boolean),
  },
) {
  get retryable() {
    return false
  }
}

export class UnknownProvider extends Schema.TaggedClass<UnknownProvider>("LLM.Error.UnknownProvider")(
  "UnknownProvider",
  { ...answered, status: Schema.optional(Schema.Finite) },
) {
  get retryable() {
    return false
  }
}

export const LLMErrorReason = Schema.Union([
  InvalidRequest,
  NoRoute,
  Authentication,
  RateLimit,
  QuotaExceeded,
  ContentPolicy,
  ProviderInternal,
  Transport,
  InvalidProviderOutput,
  UnknownProvider,
])
export type LLMErrorReason = typeof LLMErrorReason.Type

export class LLMError extends Schema.TaggedError<LLMError>()("LLM.Error", {
  /** Who raised it. */
  module: Schema.String,
  method: Schema.String,
  reason: LLMErrorReason,
}) {
  override get message(): string {
    return `${this.module}.${this.method}: ${this.reason.message}`
  }
  override get cause(): LLMErrorReason {
    return this.reason
  }
  get retryable(): boolean {
    return this.reason.retryable
  }
  get retryAfterMs(): number | undefined {
    return "retryAfterMs" in this.reason ? this.reason.retryAfterMs : undefined
  }
}

/** A tool failed in a way that it foresaw. The model is told its message. */
export class ToolFailure extends Schema.TaggedError<ToolFailure>()("LLM.ToolFailure", {
  message: Schema.String,
  error: Schema.optional(Schema.Unknown),
  metadata: Schema.optional(JsonObject),
}) {}
