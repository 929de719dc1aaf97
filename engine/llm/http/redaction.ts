/** Takes credentials out of what an error tells of an HTTP call. */
import { Option } from "effect"
import * as Headers from "effect/http/Headers"
import * as HttpClientRequest from "effect/http/HttpClientRequest"
import { isSecretName } from "../../foundation/log/secrets.ts"
import { HttpRequestDetails } from "../HttpContext.ts"

export const REDACTED = "[REDACTED]"

/** Shorter values would blank ordinary words too. */
const SHORTEST_SECRET = 4

/** In addresses and bodies, credentials also go by names that are harmless elsewhere. */
const isSensitive = (name: string) => isSecretName(name) || /^(?:key|sig)$|signature$/i.test(name)

export const redactHeaders = (
  headers: Headers.Headers,
  redactedNames: ReadonlyArray<string | RegExp>,
): Readonly<Record<string, string>> => {
  const isHidden = (name: string) => isSecretName(name) || Headers.isRedactedName(name, redactedNames)
  return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name, isHidden(name) ? REDACTED : value]))
}

export const redactUrl = (address: string): string => {
  const url = URL.parse(address)
  if (!url) return REDACTED
  if (url.password) url.password = REDACTED
  for (const name of new Set(url.searchParams.keys())) {
    if (isSensitive(name)) url.searchParams.set(name, REDACTED)
  }
  return url.href
}

/** With its parameters, which a request may keep apart. */
const addressOf = (request: HttpClientRequest.HttpClientRequest) =>
  Option.getOrUndefined(HttpClientRequest.toUrl(request))

export const requestDetails = (
  request: HttpClientRequest.HttpClientRequest,
  redactedNames: ReadonlyArray<string | RegExp>,
): HttpRequestDetails =>
  new HttpRequestDetails({
    method: request.method,
    url: redactUrl(addressOf(request)?.href ?? request.url),
    headers: redactHeaders(request.headers, redactedNames),
  })

/** The credentials that a request carries, also as they stand in an address. */
const secretValues = (request: HttpClientRequest.HttpClientRequest): ReadonlySet<string> => {
  const url = addressOf(request)
  const inHeaders = Object.entries(request.headers).filter(([name]) => isSensitive(name))
  const inAddress = [...(url?.searchParams ?? [])].filter(([name]) => isSensitive(name))
  const values = [...inHeaders, ...inAddress].flatMap(([, value]) => [value, value.replace(/^bearer\s+/i, "")])
  const password = url?.password ? [url.password, decodeURIComponent(url.password)] : []
  return new Set(
    [...values, ...password]
      .flatMap((value) => [value, encodeURIComponent(value)])
      .filter(({ length }) => length >= SHORTEST_SECRET),
  )
}

const jsonField = /"([^"]*)"(\s*:\s*)"[^"]*"/g
/** No boundary is needed before the name: "monkey=" counts too. */
const queryField = /((?:key|sig|signature|password|secret|token|credentials?|authorization|cookie)=)[^&\s"]+/gi

/** Providers repeat in their answers what they were sent. */
export const redactBody = (body: string, request: HttpClientRequest.HttpClientRequest): string => {
  const named = body
    .replace(jsonField, (field, name: string, colon: string) =>
      isSensitive(name) ? `"${name}"${colon}"${REDACTED}"` : field,
    )
    .replace(queryField, `$1${REDACTED}`)
  return [...secretValues(request)].reduce((rest, secret) => rest.replaceAll(secret, REDACTED), named)
}
