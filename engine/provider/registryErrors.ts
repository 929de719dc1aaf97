/** What can keep a session from its model. */
import { Schema } from "effect"

/**
 * Its tag is "ProviderModelNotFoundError", not the name of the class, so handlers that match by
 * tag must use that text. `suggestions` and `cause` are to be left out when there are none, not
 * set to undefined.
 */
export class ModelNotFoundError extends Schema.TaggedError<ModelNotFoundError>()("ProviderModelNotFoundError", {
  providerID: Schema.String,
  modelID: Schema.String,
  suggestions: Schema.optionalKey(Schema.Array(Schema.String)),
  cause: Schema.optionalKey(Schema.Defect()),
}) {
  /**
   * Tests the prototype chain, so a plain object with the same tag and fields, such as one parsed
   * from JSON, doesn't pass.
   */
  static isInstance(error: unknown): error is ModelNotFoundError {
    return error instanceof ModelNotFoundError
  }

  /**
   * Put together from the fields at each read. For "smal" of "acme" with one suggestion: "Model
   * not found: acme/smal. Did you mean: small?"
   */
  override get message() {
    // A missing list and an empty one both add nothing to the message.
    const suggested = this.suggestions?.length ? ` Did you mean: ${this.suggestions.join(", ")}?` : ""
    return `Model not found: ${this.providerID}/${this.modelID}.${suggested}`
  }
}

/** The client of a provider couldn't be made. */
export class InitError extends Schema.TaggedError<InitError>()("ProviderInitError", {
  providerID: Schema.String,
  cause: Schema.optionalKey(Schema.Defect()),
}) {
  static isInstance(error: unknown): error is InitError {
    return error instanceof InitError
  }

  /**
   * Names just the provider. What went wrong underneath has to be read from `cause`.
   */
  override get message() {
    return `Failed to initialize provider: ${this.providerID}`
  }
}

/**
 * Has no fields, since it concerns no single provider. `NoModelsError` is for a provider that is
 * there but has nothing to offer.
 */
export class NoProvidersError extends Schema.TaggedError<NoProvidersError>()("ProviderNoProvidersError", {}) {
  static isInstance(error: unknown): error is NoProvidersError {
    return error instanceof NoProvidersError
  }

  override get message() {
    return "No providers are available"
  }
}

export class NoModelsError extends Schema.TaggedError<NoModelsError>()("ProviderNoModelsError", {
  providerID: Schema.String,
}) {
  static isInstance(error: unknown): error is NoModelsError {
    return error instanceof NoModelsError
  }

  override get message() {
    return `No models are available for provider: ${this.providerID}`
  }
}
