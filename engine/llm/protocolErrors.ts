/** The errors of requests that a protocol cannot express, and of answers that it cannot read. */
import { Effect } from "effect"
import type { ContentPart } from "./Content.ts"
import { InvalidProviderOutput, InvalidRequest, LLMError } from "./LLMError.ts"
import type { MessageRole } from "./Message.ts"

export const invalidRequest = (message: string): LLMError =>
  new LLMError({ module: "LLM", method: "request", reason: new InvalidRequest({ message }) })

/** `route` is the name that people know it by: "Anthropic Messages". */
export const unsupportedContent = (
  route: string,
  role: MessageRole,
  types: ReadonlyArray<ContentPart["type"]>,
): LLMError => invalidRequest(`${route} ${role} messages accept only these types of content: ${types.join(", ")}`)

/** `raw` is what could not be read. */
export const eventError = (route: string, message: string, raw?: string): LLMError =>
  new LLMError({ module: "LLM", method: "stream", reason: new InvalidProviderOutput({ message, route, raw }) })

/** The answer stopped before its end. */
export const brokenOff = (route: string, message: string, raw?: string): LLMError =>
  new LLMError({
    module: "LLM",
    method: "stream",
    reason: new InvalidProviderOutput({ message, route, raw, incomplete: true }),
  })

export const validateWith =
  <Input, A, E extends { readonly message: string }, R>(decode: (input: Input) => Effect.Effect<A, E, R>) =>
  (input: Input): Effect.Effect<A, LLMError, R> =>
    Effect.mapError(decode(input), (error) => invalidRequest(error.message))
