/** OpenAI's Responses, over HTTP or over a WebSocket. */
import { Effect, Schema, Struct } from "effect"
import { sse } from "../http/Framing.ts"
import { LLMRequest } from "../LLMRequest.ts"
import { encodeJson, isRecord, joinText, validateWith } from "../ProviderShared.ts"
import * as Endpoint from "../route/Endpoint.ts"
import * as Protocol from "../route/Protocol.ts"
import * as Route from "../route/Route.ts"
import { json } from "../transport/webSocketJson.ts"
import { Body, coreFields, fromRequest } from "./openAIResponsesBody.ts"
import { Event, initial, step, terminal } from "./openAIResponsesStream.ts"

export { fromRequest } from "./openAIResponsesBody.ts"

export const ADAPTER_ID = "openai-responses"
export const PATH = "/responses"
export const DEFAULT_BASE_URL = "https://api.openai.com/v1"

export const protocol = Protocol.make({
  id: ADAPTER_ID,
  body: { schema: Body, from: fromRequest },
  stream: { event: Protocol.jsonEvent(Event), initial, step, terminal },
})

const common = {
  provider: "openai",
  protocol,
  endpoint: Endpoint.path(PATH, { baseURL: DEFAULT_BASE_URL }),
  // Nobody but the user keeps a conversation, unless somebody wants it so.
  defaults: { providerOptions: { openai: { store: false } } },
} as const

export const route = Route.make({ ...common, id: ADAPTER_ID, framing: sse })

/** Subscriptions take the system prompt as instructions, and set the length of answers themselves. */
const fromSubscription = (request: LLMRequest) =>
  Effect.map(fromRequest(LLMRequest.update(request, { system: [] })), (body) => ({
    ...Struct.omit(body, ["max_output_tokens"]),
    instructions: joinText(request.system),
  }))

export const subscriptionRoute = Route.make({
  ...common,
  id: `${ADAPTER_ID}-subscription`,
  protocol: { ...protocol, body: { schema: Body, from: fromSubscription } },
  framing: sse,
})

/** With whatever callers lay over the body. */
export const WebSocketMessage = Schema.StructWithRest(
  Schema.Struct({ type: Schema.tag("response.create"), ...coreFields }),
  [Schema.Record(Schema.String, Schema.Unknown)],
)

const decodeMessage = validateWith(Schema.decodeUnknownEffect(WebSocketMessage))

/** Everything on a WebSocket is a stream, so the message doesn't say it. */
const toMessage = (body: unknown) => {
  const { stream: _, ...fields } = isRecord(body) ? body : {}
  return decodeMessage({ type: "response.create", ...fields })
}

export const webSocketRoute = Route.make({
  ...common,
  id: `${ADAPTER_ID}-websocket`,
  transport: json({ toMessage, encodeMessage: encodeJson }),
})
