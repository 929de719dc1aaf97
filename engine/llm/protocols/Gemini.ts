/** Google's Gemini. */
import { sse } from "../http/Framing.ts"
import * as Endpoint from "../route/Endpoint.ts"
import * as Protocol from "../route/Protocol.ts"
import * as Route from "../route/Route.ts"
import { Body, fromRequest } from "./geminiBody.ts"
import { Event, finish, initial, step } from "./geminiStream.ts"

export { fromRequest } from "./geminiBody.ts"

export const ADAPTER_ID = "gemini"
export const DEFAULT_BASE_URL = "https://generativelanguage.googleapis.com/v1beta"

export const protocol = Protocol.make({
  id: ADAPTER_ID,
  body: { schema: Body, from: fromRequest },
  stream: { event: Protocol.jsonEvent(Event), initial, step, onHalt: finish },
})

export const route = Route.make({
  id: ADAPTER_ID,
  provider: "google",
  protocol,
  endpoint: Endpoint.path(({ request }) => `/models/${request.model.id}:streamGenerateContent?alt=sse`, {
    baseURL: DEFAULT_BASE_URL,
  }),
  framing: sse,
})
