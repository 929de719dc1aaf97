/** Says in the same words for every provider why an HTTP call failed. */
import { Cause } from "effect"
import type { HttpClientError } from "effect/http/HttpClientError"
import type { HttpClientRequest } from "effect/http/HttpClientRequest"
import { causes } from "../../foundation/error/causes.ts"
import { timeoutWithin } from "../../foundation/network/boundedFetch.ts"
import { HttpContext, HttpResponseDetails } from "../HttpContext.ts"
import { isContextOverflow } from "../isContextOverflow.ts"
import * as Reason from "../LLMError.ts"
import { redactBody, redactHeaders, redactUrl, requestDetails } from "./redaction.ts"
import { rateLimitIn, requestIdIn, type ResponseHeaders, retryAfterIn } from "./responseFacts.ts"

/** In characters. */
const BODY_LIMIT = 16_384
const SHORT_ENOUGH_TO_QUOTE = 500

type Names = ReadonlyArray<string | RegExp>

const failed = (reason: Reason.LLMErrorReason) =>
  new Reason.LLMError({ module: "RequestExecutor", method: "execute", reason })

export interface FailedAnswer {
  readonly request: HttpClientRequest
  readonly status: number
  readonly headers: ResponseHeaders
  readonly body: string
}

/** Blanked before it is cut, or half a secret could stand at its end. */
const quotedBody = ({ body, request }: FailedAnswer) => {
  if (body === "") return {}
  const text = redactBody(body, request)
  return text.length > BODY_LIMIT ? { body: text.slice(0, BODY_LIMIT), bodyTruncated: true } : { body: text }
}

export const statusError = (answer: FailedAnswer, redactedNames: Names): Reason.LLMError => {
  const { request, status, headers } = answer
  const quoted = quotedBody(answer)
  const http = new HttpContext({
    request: requestDetails(request, redactedNames),
    response: new HttpResponseDetails({ status, headers: redactHeaders(headers as never, redactedNames) }),
    ...quoted,
    requestId: requestIdIn(headers),
    rateLimit: rateLimitIn(headers),
  })
  const { body = "" } = quoted
  const isQuoted = body !== "" && body.length <= SHORT_ENOUGH_TO_QUOTE
  const message = `Provider request failed with HTTP ${status}${isQuoted ? `: ${body}` : ""}`
  return failed(statusReason(status, body, { message, http }, retryAfterIn(headers)))
}

interface Told {
  readonly message: string
  readonly http: HttpContext
}

const REFUSED = new Set([400, 404, 409, 413, 422])

const statusReason = (status: number, body: string, told: Told, retryAfterMs: number | undefined) => {
  // Such an answer may repeat the prompt, with whatever words it has.
  if (REFUSED.has(status) && isContextOverflow(body)) {
    return new Reason.InvalidRequest({ ...told, classification: "context-overflow" })
  }
  if (/content[-_\s]?policy|content_filter|safety/i.test(body)) return new Reason.ContentPolicy(told)
  if (status === 401) return new Reason.Authentication({ ...told, kind: "invalid" })
  if (status === 403) return new Reason.Authentication({ ...told, kind: "insufficient-permissions" })
  if (status === 429) {
    if (/insufficient[-_\s]?quota|quota[-_\s]?exceeded/i.test(body)) return new Reason.QuotaExceeded(told)
    return new Reason.RateLimit({ ...told, retryAfterMs, rateLimit: told.http.rateLimit })
  }
  if (REFUSED.has(status)) return new Reason.InvalidRequest(told)
  if (status >= 500) return new Reason.ProviderInternal({ ...told, status, retryAfterMs })
  return new Reason.UnknownProvider({ ...told, status })
}

const NO_CONNECTION = "HTTP transport failed"

/** What the system says: "getaddrinfo ENOTFOUND". Other errors may repeat what was sent, keys included. */
const systemReason = (error: unknown): string => {
  const isSystems = (cause: object): cause is NodeJS.ErrnoException => cause instanceof Error && "code" in cause
  const reason = [...causes(error)].findLast(isSystems)
  return reason ? `${NO_CONNECTION}: ${reason.message || reason.code}` : NO_CONNECTION
}

/** The call never got an answer. */
export const clientError = (
  error: HttpClientError | Cause.TimeoutError | Error,
  redactedNames: Names,
): Reason.LLMError => {
  const told = causes(error).find((cause) => cause instanceof Reason.LLMError)
  if (told) return told
  const timeout = Cause.isTimeoutError(error) ? error : timeoutWithin(error)
  const within = "reason" in error ? { reason: error.reason, request: error.reason.request } : undefined
  const place = within && {
    url: redactUrl(within.request.url),
    http: new HttpContext({ request: requestDetails(within.request, redactedNames) }),
  }
  if (timeout) return failed(new Reason.Transport({ message: timeout.message, kind: "Timeout", ...place }))
  if (!within) return failed(new Reason.Transport({ message: NO_CONNECTION }))
  const { _tag: kind } = within.reason
  const description = "description" in within.reason ? within.reason.description : undefined
  const message = kind === "TransportError" ? (description ?? systemReason(error)) : `${NO_CONNECTION}: ${kind}`
  return failed(new Reason.Transport({ message, kind, ...place }))
}
