/** Anthropic's Messages. */
import { sse } from "../http/Framing.ts"
import * as Endpoint from "../route/Endpoint.ts"
import * as Protocol from "../route/Protocol.ts"
import * as Route from "../route/Route.ts"
import { Body, fromRequest } from "./anthropicBody.ts"
import { Event, initial, onHalt, step, terminal } from "./anthropicStream.ts"

export { fromRequest } from "./anthropicBody.ts"

export const ADAPTER_ID = "anthropic-messages"
export const PATH = "/messages"
export const DEFAULT_BASE_URL = "https://api.anthropic.com/v1"

export const protocol = Protocol.make({
  id: ADAPTER_ID,
  body: { schema: Body, from: fromRequest },
  stream: { event: Protocol.jsonEvent(Event), initial, step, terminal, onHalt },
})

export const route = Route.make({
  id: ADAPTER_ID,
  provider: "anthropic",
  protocol,
  endpoint: Endpoint.path(PATH, { baseURL: DEFAULT_BASE_URL }),
  headers: () => ({ "anthropic-version": "2023-06-01" }),
  framing: sse,
})
