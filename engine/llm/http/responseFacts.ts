/** What the headers of a provider's answer say about its limits. Their names are in small letters. */
import { HttpRateLimitDetails } from "../HttpContext.ts"

export type ResponseHeaders = Readonly<Record<string, string>>

const REQUEST_IDS = [
  "x-request-id",
  "request-id",
  "x-amzn-requestid",
  "x-amz-request-id",
  "x-goog-request-id",
  "cf-ray",
] as const

export const requestIdIn = (headers: ResponseHeaders): string | undefined =>
  REQUEST_IDS.map((name) => headers[name]).find((id) => id !== undefined)

/** In milliseconds. Providers give seconds or a date, some their own finer header. */
export const retryAfterIn = (headers: ResponseHeaders, now = Date.now()): number | undefined => {
  const precise = headers["retry-after-ms"]
  if (precise !== undefined && Number.isFinite(Number(precise))) return Math.max(0, Number(precise))
  const given = headers["retry-after"]
  if (!given) return undefined
  const seconds = Number(given)
  const wait = Number.isFinite(seconds) ? seconds * 1000 : Date.parse(given) - now
  return Number.isNaN(wait) ? undefined : Math.max(0, wait)
}

type Kind = "limit" | "remaining" | "reset"

const readLimit = (name: string): readonly [Kind, string] | undefined => {
  const [, kind, suffix] = /^x-ratelimit-(limit|remaining|reset)-(.+)$/.exec(name) ?? []
  if (kind && suffix) return [kind as Kind, suffix]
  const [, resource, anthropicKind] = /^anthropic-ratelimit-(.+)-(limit|remaining|reset)$/.exec(name) ?? []
  return resource && anthropicKind ? [anthropicKind as Kind, resource] : undefined
}

export const rateLimitIn = (headers: ResponseHeaders, now?: number): HttpRateLimitDetails | undefined => {
  const found: Partial<Record<Kind, Record<string, string>>> = {}
  for (const [name, value] of Object.entries(headers)) {
    const [kind, resource] = readLimit(name) ?? []
    if (kind && resource) found[kind] = { ...found[kind], [resource]: value }
  }
  const retryAfterMs = retryAfterIn(headers, now)
  if (retryAfterMs === undefined && Object.keys(found).length === 0) return undefined
  return new HttpRateLimitDetails({ ...found, ...(retryAfterMs !== undefined && { retryAfterMs }) })
}
