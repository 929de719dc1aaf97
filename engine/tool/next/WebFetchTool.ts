import { Effect, Schema, Struct } from "effect"
import { HttpClient } from "effect/http"
import { httpClient } from "../../foundation/service/LayerNodePlatform.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { isImageAttachment } from "../../session/MessageV2.ts"
import { Refusal } from "../Refusal.ts"
import { DEFAULT_TIMEOUT, MAX_RESPONSE_SIZE, MAX_TIMEOUT } from "../WebFetchTool.ts"
import { mediaTypeOf, pageText } from "../web/pageText.ts"
import { readBody } from "../web/readBody.ts"
import { Format, requestPage } from "../web/requestPage.ts"
import * as RunnerTool from "./RunnerTool.ts"
import * as ToolAccess from "./ToolAccess.ts"
import * as ToolRegistry from "./ToolRegistry.ts"

export const name = "webfetch"

const Seconds = Schema.Finite.check(Schema.isGreaterThan(0), Schema.isLessThanOrEqualTo(MAX_TIMEOUT))

export const Input = Schema.Struct({
  url: Schema.String.annotate({ description: "The HTTP or HTTPS URL to fetch content from" }),
  format: Schema.optional(Format).annotate({
    description: "The format to return the content in (text, markdown, or html). Defaults to markdown.",
  }),
  timeout: Schema.optional(Seconds).annotate({ description: `Optional timeout in seconds (max ${MAX_TIMEOUT})` }),
})

const source = { url: Schema.String, contentType: Schema.String, format: Format }

export const Output = Schema.Struct({ ...source, output: Schema.String })

/** A page may have megabytes, of which the model sees a part. */
const StructuredOutput = Schema.Struct(source)

/** A site that names no type mostly sends text. */
const isTextual = (mime: string) =>
  mime === "" || /^text\/|[/+](x-)?(json|ndjson|xml|yaml|toml|javascript|ecmascript|graphql|sql|sh)$/.test(mime)

const refuse = (message: string) => Effect.fail(new Refusal({ message }))

const make = Effect.gen(function* () {
  const access = yield* ToolAccess.Service
  const http = HttpClient.withScope(HttpClient.filterStatusOk(yield* HttpClient.HttpClient))

  const load = Effect.fnUntraced(function* (url: string, format: Format) {
    const response = yield* requestPage(http, url, format)
    const contentType = response.headers["content-type"] ?? ""
    const mime = mediaTypeOf(contentType)
    if (isImageAttachment(mime)) return yield* refuse(`Unsupported fetched image content type: ${mime}`)
    if (!isTextual(mime)) return yield* refuse(`Unsupported fetched file content type: ${mime}`)
    return { contentType, body: yield* readBody(response, MAX_RESPONSE_SIZE) }
  }, Effect.scoped)

  return RunnerTool.make({
    description:
      "Fetch text from an HTTP or HTTPS URL and return it as markdown (the default), plain text or HTML. Pictures and other files are refused. The tool is read-only.",
    input: Input,
    output: Output,
    structured: StructuredOutput,
    toStructuredOutput: (_, output) => Struct.omit(output as typeof Output.Type, ["output"]),
    toModelOutput: (_, { output }: typeof Output.Type) => [{ type: "text", text: output }],
    execute: Effect.fnUntraced(
      function* (input, context) {
        const { url, format = "markdown", timeout = DEFAULT_TIMEOUT } = input
        const { protocol } = yield* Effect.try(() => new URL(url))
        if (protocol !== "http:" && protocol !== "https:") return yield* refuse("URL must use http or https")
        yield* access.ask(context, { action: name, resources: [url], save: ["*"], metadata: input })
        const { body, contentType } = yield* Effect.timeoutOrElse(load(url, format), {
          duration: `${timeout} seconds`,
          orElse: () => refuse("Request timed out"),
        })
        return { url, contentType, format, output: yield* pageText(body, contentType, format) }
      },
      (work, { url }) => ToolAccess.orFail(work, `Unable to fetch ${url}`),
    ),
  })
})

export const node = makeLocationNode({
  name: "tool/webfetch",
  layer: ToolRegistry.offering(name, make),
  deps: [ToolRegistry.node, ToolAccess.node, httpClient],
})
