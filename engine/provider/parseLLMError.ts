/** What the engine's own client fails with, read as providers' failures are that come through the model SDK. */
import { STATUS_CODES } from "node:http"
import { APICallError } from "ai"
import { type LLMError, type LLMErrorReason, Transport } from "../llm/LLMError.ts"
import { isRecord } from "../llm/Options.ts"
import { type ParsedProviderError, parseAPICallError } from "./ProviderError.ts"
import { recordIn } from "../foundation/network/readObject.ts"

/** The provider's own words. */
const toldIn = (body: string | undefined): string | undefined => {
  const error = recordIn(body)?.["error"]
  const message = isRecord(error) ? error["message"] : undefined
  return typeof message === "string" ? message : undefined
}

/** A lost connection, or an answer that stopped in the middle. What was read but not understood would come again. */
const mayPass = (reason: LLMErrorReason) =>
  reason.retryable || reason instanceof Transport || ("incomplete" in reason && reason.incomplete === true)

export const parseLLMError = (providerID: string, { reason }: LLMError): ParsedProviderError => {
  const { message } = reason
  const http = "http" in reason ? reason.http : undefined
  const body = http?.body
  if ("classification" in reason && reason.classification === "context-overflow") {
    return { type: "context_overflow", message: toldIn(body) ?? message, responseBody: body }
  }
  if (!http?.response) return { type: "api_error", message, isRetryable: mayPass(reason) }
  const { request, response } = http
  const error = new APICallError({
    message: toldIn(body) ?? STATUS_CODES[response.status] ?? message,
    url: request.url,
    requestBodyValues: {},
    statusCode: response.status,
    responseHeaders: { ...response.headers },
    ...(body !== undefined && { responseBody: body }),
  })
  return parseAPICallError({ providerID, error })
}
