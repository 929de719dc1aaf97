/** Leads a client from one page of a conversation to the one before it. */
import type { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as MessageV2 from "../../../session/MessageV2.ts"

export const isCursor = (text: string): boolean => {
  try {
    MessageV2.cursor.decode(text)
    return true
  } catch {
    return false
  }
}

/** The request's own address, as its client knows it. */
const addressOf = ({ url, headers }: HttpServerRequest): URL => {
  const scheme = headers["x-forwarded-proto"] === "https" ? "https" : "http"
  const origin = `${scheme}://${headers["host"]}`
  return new URL(url, URL.canParse(origin) ? origin : "http://localhost")
}

export const linkToOlder = (request: HttpServerRequest, limit: number, cursor: string) => {
  const next = addressOf(request)
  next.searchParams.set("limit", `${limit}`)
  next.searchParams.set("before", cursor)
  return {
    "access-control-expose-headers": "Link, X-Next-Cursor",
    link: `<${next.href}>; rel="next"`,
    "x-next-cursor": cursor,
  }
}
