import { Effect } from "effect"
import { HttpClient, type HttpClientError, HttpClientRequest } from "effect/http"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import { withoutSecrets } from "../../foundation/log/secrets.ts"
import { Refusal } from "../Refusal.ts"
import { parseSearchAnswer } from "./parseSearchAnswer.ts"
import { readBody } from "./readBody.ts"
import type { SearchCall } from "./WebSearchProvider.ts"

const PATIENCE = "25 seconds"
const MAX_ANSWER_BYTES = 5 * 1024 * 1024

const refuse = (message: string) => Effect.fail(new Refusal({ message }))

/** Without the address, which may hold the user's key: models read this. */
const describe = ({ reason }: HttpClientError.HttpClientError) =>
  reason._tag === "StatusCodeError" ? `failed with status ${reason.response.status}` : "failed: no connection"

/** Calls one tool of a search service and gives the text that it answers. */
export const callWebSearch = Effect.fnUntraced(function* (
  client: HttpClient.HttpClient,
  { endpoint, urlParams = {}, headers = {}, tool, arguments: args }: SearchCall,
  maxBytes = MAX_ANSWER_BYTES,
) {
  const body = { jsonrpc: "2.0", id: 1, method: "tools/call", params: { name: tool, arguments: args } }
  const request = HttpClientRequest.post(endpoint, {
    urlParams,
    headers: { ...headers, Accept: "application/json, text/event-stream" },
  })
  const http = HttpClient.withScope(HttpClient.filterStatusOk(client))
  const answer = yield* http.execute(HttpClientRequest.bodyJsonUnsafe(request, body)).pipe(
    Effect.timeoutOrElse({ duration: PATIENCE, orElse: () => refuse(`${tool} request timed out`) }),
    Effect.flatMap((response) => readBody(response, maxBytes)),
    Effect.catchTags({
      HttpClientError: (error) => refuse(`${tool} request ${describe(error)}`),
      BodyTooLarge: () => refuse(`${tool} answered too much`),
    }),
  )
  return yield* Effect.catchTag(parseSearchAnswer(answer.toString("utf8")), "SchemaError", (error) =>
    refuse(withoutSecrets(errorMessage(error))),
  )
}, Effect.scoped)
