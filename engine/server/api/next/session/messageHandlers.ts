import { Effect, Schema } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as SessionMessage from "../../../../session/next/SessionMessage.ts"
import * as V2Session from "../../../../session/next/V2Session.ts"
import { InvalidCursorError, unknownSession } from "../../../answer/apiErrors.ts"
import { cursorOf, cursorsAround } from "../cursor.ts"
import { ServerApi } from "../ServerApi.ts"
import { DefaultMessagesLimit } from "./MessageApi.ts"
import { damagedMessage } from "./sessionHandlers.ts"

export const MessagesCursor = cursorOf(
  Schema.Struct({
    id: SessionMessage.ID,
    order: Schema.Literals(["asc", "desc"]),
    direction: Schema.Literals(["previous", "next"]),
  }),
)

export const messageHandlers = HttpApiBuilder.group(
  ServerApi,
  "server.message",
  Effect.fnUntraced(function* (handlers) {
    const sessions = yield* V2Session.Service
    return handlers.handle(
      "session.messages",
      Effect.fn("MessagesHttpApi.messages")(function* ({ params: { sessionID }, query }) {
        if (query.cursor && query.order)
          return yield* new InvalidCursorError({ message: "Cursor cannot be combined with order" })
        const cursor = query.cursor ? yield* MessagesCursor.parse(query.cursor) : undefined
        const order = cursor?.order ?? query.order ?? "desc"
        const limit = query.limit ?? DefaultMessagesLimit
        const data = yield* Effect.catchTags(sessions.messages({ sessionID, limit, order, cursor }), {
          "Session.NotFoundError": (error) => unknownSession(error),
          "Session.MessageDecodeError": damagedMessage,
        })
        return {
          data,
          cursor: cursorsAround(data, ({ id }, direction) => MessagesCursor.make({ id, order, direction })),
        }
      }),
    )
  }),
)
