import { Effect, Schema } from "effect"
import { type HttpClient, HttpClientError } from "effect/http"

export const Format = Schema.Literals(["text", "markdown", "html"])
export type Format = typeof Format.Type

const accepted: Readonly<Record<Format, string>> = {
  markdown: "text/markdown;q=1.0, text/x-markdown;q=0.9, text/plain;q=0.8, text/html;q=0.7, */*;q=0.1",
  text: "text/plain;q=1.0, text/markdown;q=0.9, text/html;q=0.8, */*;q=0.1",
  html: "text/html;q=1.0, application/xhtml+xml;q=0.9, text/plain;q=0.8, text/markdown;q=0.7, */*;q=0.1",
}

const browser =
  "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/143.0.0.0 Safari/537.36"

/** The site wants to see a browser at work. Some let in programs that say who they are. */
const isCloudflareChallenge = (error: unknown): boolean => {
  if (!HttpClientError.isHttpClientError(error) || error.reason._tag !== "StatusCodeError") return false
  const { status, headers } = error.reason.response
  return status === 403 && headers["cf-mitigated"] === "challenge"
}

/** Asks for a page in the way that suits its site. */
export const requestPage = <E, R>(http: HttpClient.HttpClient.With<E, R>, url: string, format: Format) => {
  const as = (agent: string) =>
    http.get(url, {
      headers: { "User-Agent": agent, Accept: accepted[format], "Accept-Language": "en-US,en;q=0.9" },
    })
  return Effect.catchIf(as(browser), isCloudflareChallenge, () => as("tessaret"))
}
