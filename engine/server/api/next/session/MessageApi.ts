import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { SessionID } from "../../../../foundation/identifier/SessionID.ts"
import * as SessionMessage from "../../../../session/next/SessionMessage.ts"
import { InvalidCursorError, SessionNotFoundError, UnknownError } from "../../../answer/apiErrors.ts"
import { SessionLocationMiddleware } from "../../../instance/RequestPlace.ts"
import { named } from "../../endpoint.ts"
import { Cursors } from "../cursor.ts"
import { limitUpTo } from "../limitUpTo.ts"

const { Literals, String, Struct, optional } = Schema

export const DefaultMessagesLimit = 50

export class MessageGroup extends HttpApiGroup.make("server.message")
  .add(
    HttpApiEndpoint.get("session.messages", "/api/session/:sessionID/message", {
      params: { sessionID: SessionID },
      query: {
        limit: optional(limitUpTo(200)),
        order: optional(Literals(["asc", "desc"])),
        cursor: optional(String),
      },
      success: Struct({ data: Schema.Array(SessionMessage.Message), cursor: Cursors }).annotate({
        identifier: "SessionMessagesResponse",
      }),
      error: [InvalidCursorError, SessionNotFoundError, UnknownError],
    }).annotateMerge(
      named("v2.session.messages", "Get session messages", "Retrieve the messages of a session, page by page."),
    ),
  )
  .middleware(SessionLocationMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "messages", description: "Experimental message routes." })) {}
