/** Chat completions, which most providers speak. */
import { sse } from "../http/Framing.ts"
import * as Endpoint from "../route/Endpoint.ts"
import * as Protocol from "../route/Protocol.ts"
import * as Route from "../route/Route.ts"
import { Body, fromRequest } from "./openAIChatBody.ts"
import { Chunk, finishEvents, initial, step, terminal } from "./openAIChatStream.ts"

export * from "./openAIChatBody.ts"

export const ADAPTER_ID = "openai-chat"
export const PATH = "/chat/completions"
export const DEFAULT_BASE_URL = "https://api.openai.com/v1"

export const protocol = Protocol.make({
  id: ADAPTER_ID,
  body: { schema: Body, from: fromRequest },
  stream: { event: Protocol.jsonEvent(Chunk), initial, step, terminal, onHalt: finishEvents },
})

export const route = Route.make({
  id: ADAPTER_ID,
  provider: "openai",
  protocol,
  endpoint: Endpoint.path(PATH, { baseURL: DEFAULT_BASE_URL }),
  framing: sse,
})
