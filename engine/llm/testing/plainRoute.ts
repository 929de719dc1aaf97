/** A route to a server that speaks the simplest of all languages: pieces of text, and a word for the end. */
import { Effect, Schema } from "effect"
import { sse } from "../http/Framing.ts"
import { LLMRequest } from "../LLMRequest.ts"
import { Message } from "../Message.ts"
import { invalidRequest } from "../protocolErrors.ts"
import * as Endpoint from "../route/Endpoint.ts"
import * as Protocol from "../route/Protocol.ts"
import * as Route from "../route/Route.ts"
import * as Lifecycle from "../stream/Lifecycle.ts"
import type { LLMEvent } from "../LLMEvent.ts"

const Body = Schema.Struct({ prompt: Schema.String, temperature: Schema.optional(Schema.Finite) })
const Event = Schema.Struct({ text: Schema.optional(Schema.String), end: Schema.optional(Schema.Boolean) })

const plain = Protocol.make({
  id: "plain",
  body: {
    schema: Body,
    from: ({ messages, generation }) => {
      const texts = messages.flatMap(({ content }) => content.map((part) => ("text" in part ? part.text : undefined)))
      if (texts.includes(undefined)) return Effect.fail(invalidRequest("Plain takes only text"))
      const temperature = generation?.temperature
      return Effect.succeed({ prompt: texts.join("\n"), ...(temperature !== undefined && { temperature }) })
    },
  },
  stream: {
    event: Protocol.jsonEvent(Event),
    initial: Lifecycle.initial,
    step: (state, { text, end }) => {
      const events: Array<LLMEvent> = []
      const grown = text === undefined ? state : Lifecycle.textDelta(state, events, "0", text)
      return Effect.succeed([end ? Lifecycle.finish(grown, events, { reason: "stop" }) : grown, events] as const)
    },
    terminal: ({ end }) => end === true,
  },
})

export const plainRoute = Route.make({
  id: "plain",
  provider: "example",
  protocol: plain,
  endpoint: Endpoint.path("/say", { baseURL: "http://127.0.0.1:1" }),
  framing: sse,
})

export const requestOf = (route: Route.Route, fields: Partial<ConstructorParameters<typeof LLMRequest>[0]> = {}) =>
  new LLMRequest({
    model: route.model({ id: "m" }),
    system: [],
    messages: [Message.user("Hello")],
    tools: [],
    ...fields,
  })
