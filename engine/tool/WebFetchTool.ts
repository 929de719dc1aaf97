import { Effect, Schema } from "effect"
import { HttpClient } from "effect/http"
import { waitForAbort } from "../foundation/process/waitForAbort.ts"
import { text } from "../prompt/text.ts"
import { isImageAttachment } from "../session/MessageV2.ts"
import { Refusal } from "./Refusal.ts"
import * as Tool from "./Tool.ts"
import { mediaTypeOf, pageText } from "./web/pageText.ts"
import { readBody } from "./web/readBody.ts"
import { Format, requestPage } from "./web/requestPage.ts"

export const MAX_RESPONSE_SIZE = 5 * 1024 * 1024
export const DEFAULT_TIMEOUT = 30
export const MAX_TIMEOUT = 120

interface Wanted {
  readonly url: string
  readonly format: Format
  readonly timeout: number | undefined
}

const seconds = (timeout = DEFAULT_TIMEOUT) => Math.min(timeout > 0 ? timeout : DEFAULT_TIMEOUT, MAX_TIMEOUT)

const tooLarge = new Refusal({ message: "Response too large (exceeds 5MB limit)" })

export const WebFetchTool = Tool.define(
  "webfetch",
  Effect.gen(function* () {
    const http = HttpClient.withScope(HttpClient.filterStatusOk(yield* HttpClient.HttpClient))

    const request = (url: string, format: Format, timeout: number | undefined) =>
      Effect.timeoutOrElse(requestPage(http, url, format), {
        duration: `${seconds(timeout)} seconds`,
        orElse: () => Effect.fail(new Refusal({ message: "Request timed out" })),
      })

    const load = Effect.fnUntraced(function* ({ url, format, timeout }: Wanted) {
      const response = yield* request(url, format, timeout)
      const body = yield* Effect.catchTag(readBody(response, MAX_RESPONSE_SIZE), "BodyTooLarge", () => tooLarge)
      return { body, contentType: response.headers["content-type"] ?? "" }
    }, Effect.scoped)

    const fetch = Effect.fnUntraced(function* (wanted: Wanted) {
      const { url, format } = wanted
      const { body, contentType } = yield* load(wanted)
      const mime = mediaTypeOf(contentType)
      const title = `${url} (${contentType})`
      if (isImageAttachment(mime)) {
        const attachment = { type: "file" as const, mime, url: `data:${mime};base64,${body.toString("base64")}` }
        return { title, output: "Image fetched successfully", metadata: {}, attachments: [attachment] }
      }
      return { title, output: yield* pageText(body, contentType, format), metadata: {} }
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
