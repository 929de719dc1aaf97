/** Posts the body as JSON, and reads the answer as a stream. */
import { Effect, Stream } from "effect"
import * as HttpClientRequest from "effect/http/HttpClientRequest"
import { type Framing, HTTP_PATIENCE, sse } from "../http/Framing.ts"
import { LLMError } from "../LLMError.ts"
import type { LLMRequest } from "../LLMRequest.ts"
import { brokenOff, errorText } from "../ProviderShared.ts"
import { jsonRequestParts } from "./requestParts.ts"
import type { Transport } from "./Transport.ts"

export interface HttpJsonOptions<Frame> {
  readonly framing: Framing<Frame>
}

export interface HttpJsonPrepared<Frame> extends HttpJsonOptions<Frame> {
  readonly request: HttpClientRequest.HttpClientRequest
}

/** As people know a route: "openai/openai-chat". */
export const labelOf = ({ model }: LLMRequest): string => `${model.provider}/${model.route.id}`

export const unreadable = (request: LLMRequest) => (error: unknown) => {
  const label = labelOf(request)
  return error instanceof LLMError ? error : brokenOff(label, `Failed to read ${label} stream`, errorText(error))
}

export const httpJson = <Frame>(
  options: HttpJsonOptions<Frame>,
): Transport<HttpJsonPrepared<Frame>, Frame, HttpJsonOptions<Frame>> => ({
  id: "http-json",
  patience: HTTP_PATIENCE,
  with: (patch) => httpJson({ ...options, ...patch }),
  prepare: (input) =>
    Effect.map(jsonRequestParts(input), ({ url, bodyText, headers }) => ({
      framing: options.framing,
      request: HttpClientRequest.post(url.href).pipe(
        HttpClientRequest.bodyText(bodyText, "application/json"),
        HttpClientRequest.setHeaders(headers),
      ),
    })),
  frames: ({ request: posted, framing }, request, { http }) => {
    const bytes = Stream.unwrap(Effect.map(http.execute(posted), ({ stream }) => stream))
    return framing.frame(Stream.mapError(bytes, unreadable(request)))
  },
})

export const sseJson = { id: "http-json/sse", with: () => httpJson({ framing: sse }) } as const
