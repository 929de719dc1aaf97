import { Effect, Schema } from "effect"
import { HttpClient, HttpClientError } from "effect/http"
import { waitForAbort } from "../foundation/process/waitForAbort.ts"
import { text } from "../prompt/text.ts"
import { isImageAttachment } from "../session/MessageV2.ts"
import { Refusal } from "./Refusal.ts"
import * as Tool from "./Tool.ts"
import { convertPage } from "./web/convertPage.ts"
import { decodePage } from "./web/decodePage.ts"
import { readBody } from "./web/readBody.ts"

export const MAX_RESPONSE_SIZE = 5 * 1024 * 1024
export const DEFAULT_TIMEOUT = 30
export const MAX_TIMEOUT = 120

const Format = Schema.Literals(["text", "markdown", "html"])
type Format = typeof Format.Type

interface Wanted {
  readonly url: string
  readonly format: Format
  readonly timeout: number | undefined
}

const accepted: Readonly<Record<Format, string>> = {
  markdown: "text/markdown;q=1.0, text/x-markdown;q=0.9, text/plain;q=0.8, text/html;q=0.7, */*;q=0.1",
  text: "text/plain;q=1.0, text/markdown;q=0.9, text/html;q=0.8, */*;q=0.1",
  html: "text/html;q=1.0, application/xhtml+xml;q=0.9, text/plain;q=0.8, text/markdown;q=0.7, */*;q=0.1",
}

const browser =
  "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/143.0.0.0 Safari/537.36"

/** The site wants to see a browser at work. Some let in programs that say who they are. */
export const isCloudflareChallenge = (error: unknown): boolean => {
  if (!HttpClientError.isHttpClientError(error) || error.reason._tag !== "StatusCodeError") return false
  const { status, headers } = error.reason.response
  return status === 403 && headers["cf-mitigated"] === "challenge"
}

const seconds = (timeout = DEFAULT_TIMEOUT) => Math.min(timeout > 0 ? timeout : DEFAULT_TIMEOUT, MAX_TIMEOUT)

const tooLarge = new Refusal({ message: "Response too large (exceeds 5MB limit)" })

export const WebFetchTool = Tool.define(
  "webfetch",
  Effect.gen(function* () {
    const http = HttpClient.withScope(HttpClient.filterStatusOk(yield* HttpClient.HttpClient))

    const request = (url: string, format: Format, timeout: number | undefined) => {
      const as = (agent: string) =>
        http.get(url, {
          headers: { "User-Agent": agent, Accept: accepted[format], "Accept-Language": "en-US,en;q=0.9" },
        })
      return Effect.catchIf(as(browser), isCloudflareChallenge, () => as("tessaret")).pipe(
        Effect.timeoutOrElse({
          duration: `${seconds(timeout)} seconds`,
          orElse: () => Effect.fail(new Refusal({ message: "Request timed out" })),
        }),
      )
    }

    const load = Effect.fnUntraced(function* ({ url, format, timeout }: Wanted) {
      const response = yield* request(url, format, timeout)
      const body = yield* Effect.catchTag(readBody(response, MAX_RESPONSE_SIZE), "BodyTooLarge", () => tooLarge)
      return { body, contentType: response.headers["content-type"] ?? "" }
    }, Effect.scoped)

    const fetch = Effect.fnUntraced(function* (wanted: Wanted) {
      const { url, format } = wanted
      const { body, contentType } = yield* load(wanted)
      const mime = contentType.split(";", 1)[0]!.trim().toLowerCase()
      const title = `${url} (${contentType})`
      if (isImageAttachment(mime)) {
        const attachment = { type: "file" as const, mime, url: `data:${mime};base64,${body.toString("base64")}` }
        return { title, output: "Image fetched successfully", metadata: {}, attachments: [attachment] }
      }
      const page = decodePage(body, contentType)
      const isConverted = format !== "html" && contentType.includes("text/html")
      return { title, output: isConverted ? yield* convertPage(page, format) : page, metadata: {} }
    })

    return Tool.info({
      description: text("tools/webfetch"),
      parameters: Schema.Struct({
        url: Schema.String.annotate({ description: "The URL to fetch content from" }),
        format: Schema.optional(Format).annotate({
          description: "The format to return the content in (text, markdown, or html). Defaults to markdown.",
        }),
        timeout: Schema.optional(Schema.Finite).annotate({ description: "Optional timeout in seconds (max 120)" }),
      }),
      execute: Effect.fnUntraced(function* ({ url, format = "markdown", timeout }, { abort, ask }) {
        if (!/^https?:\/\//.test(url)) return yield* new Refusal({ message: "URL must start with http:// or https://" })
        const wanted = { url, format, timeout }
        yield* ask({ permission: "webfetch", patterns: [url], always: ["*"], metadata: wanted })
        return yield* Effect.raceFirst(fetch(wanted), waitForAbort(abort))
      }),
    })
  }),
)
