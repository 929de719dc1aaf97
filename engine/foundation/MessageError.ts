/**
 * Why an answer ended before its time. A thrown one turns into the record that a message keeps: `error.toObject()`.
 * `isInstance` knows both.
 */
import { Schema } from "effect"
import { NamedError } from "./error/NamedError.ts"
import { optionalOmitted } from "./event/optionalOmitted.ts"
import { NonNegativeInt } from "./wholeNumbers.ts"

const { String } = Schema
const texts = Schema.Record(String, String)

export class OutputLengthError extends NamedError.create("MessageOutputLengthError", {}) {}

export class AuthError extends NamedError.create("ProviderAuthError", { providerID: String, message: String }) {}

export class AbortedError extends NamedError.create("MessageAbortedError", { message: String }) {}

export class StructuredOutputError extends NamedError.create("StructuredOutputError", {
  message: String,
  retries: NonNegativeInt,
}) {}

export class APIError extends NamedError.create("APIError", {
  message: String,
  statusCode: optionalOmitted(NonNegativeInt),
  isRetryable: Schema.Boolean,
  responseHeaders: optionalOmitted(texts),
  responseBody: optionalOmitted(String),
  metadata: optionalOmitted(texts),
}) {}

export class ContextOverflowError extends NamedError.create("ContextOverflowError", {
  message: String,
  responseBody: optionalOmitted(String),
}) {}

export class ContentFilterError extends NamedError.create("ContentFilterError", { message: String }) {}

/** What a message can keep. */
export const Info = Schema.Union([
  AuthError.Schema,
  NamedError.Unknown.Schema,
  OutputLengthError.Schema,
  AbortedError.Schema,
  StructuredOutputError.Schema,
  ContextOverflowError.Schema,
  ContentFilterError.Schema,
  APIError.Schema,
])
export type Info = typeof Info.Type
