/** What every transport sends: the address, the body with what callers lay over it, and the headers. */
import { Effect } from "effect"
import * as Headers from "effect/http/Headers"
import { toEffect } from "../Auth.ts"
import type { LLMError } from "../LLMError.ts"
import { mergeJsonRecords } from "../mergeOptions.ts"
import { encodeJson, invalidRequest, isRecord } from "../ProviderShared.ts"
import { render } from "../route/Endpoint.ts"
import type { PrepareInput } from "./Transport.ts"

/** Fields that some protocol writes. Those that the one at hand doesn't know are free. */
export const PROTOCOL_BODY_OVERLAY_DENYLIST: ReadonlySet<string> = new Set([
  ...["content", "contents", "frequencyPenalty", "frequency_penalty", "generationConfig", "inferenceConfig", "input"],
  ...["maxTokens", "max_tokens", "messages", "model", "presencePenalty", "presence_penalty", "responseFormat"],
  ...["response_format", "seed", "stop", "stopSequences", "stop_sequences", "stream", "streamOptions"],
  ...["stream_options", "system", "systemInstruction", "system_instruction", "temperature", "thinking", "toolChoice"],
  ...["toolConfig", "tool_choice", "tool_config", "tools", "topK", "topP", "top_k", "top_p"],
])

export interface RequestParts {
  readonly url: URL
  readonly jsonBody: unknown
  readonly bodyText: string
  readonly headers: Headers.Headers
}

const bodyWithOverlay = ({
  body,
  request,
  encodeBody,
  ownFields = PROTOCOL_BODY_OVERLAY_DENYLIST,
}: PrepareInput): Effect.Effect<Pick<RequestParts, "jsonBody" | "bodyText">, LLMError> => {
  const overlay = request.http?.body
  if (!overlay) return Effect.sync(() => ({ jsonBody: body, bodyText: encodeBody(body) }))
  const owned = Object.keys(overlay).filter((key) => PROTOCOL_BODY_OVERLAY_DENYLIST.has(key) && ownFields.has(key))
  if (owned.length > 0) {
    return Effect.fail(invalidRequest(`http.body cannot overlay protocol-owned field(s): ${owned.join(", ")}`))
  }
  if (!isRecord(body)) return Effect.fail(invalidRequest("http.body can only overlay JSON object request bodies"))
  const jsonBody = mergeJsonRecords(body, overlay) ?? {}
  return Effect.succeed({ jsonBody, bodyText: encodeJson(jsonBody) })
}

const addressOf = ({ endpoint, request, body }: PrepareInput): URL => {
  const url = render(endpoint, { request, body })
  for (const [name, value] of Object.entries(request.http?.query ?? {})) url.searchParams.set(name, value)
  return url
}

export const jsonRequestParts = Effect.fnUntraced(function* (input: PrepareInput) {
  const { request, auth } = input
  const url = yield* Effect.try({
    try: () => addressOf(input),
    catch: () => invalidRequest(`The address "${input.endpoint.baseURL}" is not valid`),
  })
  const body = yield* bodyWithOverlay(input)
  const given = Headers.fromInput({ ...input.headers?.(request) })
  const wanted = Headers.setAll(given, request.http?.headers ?? {})
  const signed = { request, method: "POST", url: url.href, body: body.bodyText, headers: wanted }
  return { url, ...body, headers: yield* toEffect(auth)(signed) } satisfies RequestParts
})
