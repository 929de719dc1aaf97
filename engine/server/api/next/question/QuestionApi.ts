import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { SessionID } from "../../../../foundation/identifier/SessionID.ts"
import * as QuestionV2 from "../../../../session/next/QuestionV2.ts"
import { QuestionNotFoundError, SessionNotFoundError } from "../../../answer/apiErrors.ts"
import {
  located,
  LocationMiddleware,
  LocationQuery,
  SessionLocationMiddleware,
} from "../../../instance/RequestPlace.ts"
import { named } from "../../endpoint.ts"

const { Array, Struct } = Schema

const root = "/api/session/:sessionID/question"
const params = { sessionID: SessionID }
const request = { ...params, requestID: QuestionV2.ID }
const missing = [SessionNotFoundError, QuestionNotFoundError] as const

export class QuestionGroup extends HttpApiGroup.make("server.question")
  .add(
    HttpApiEndpoint.get("session.question.list", root, {
      params,
      success: Struct({ data: Array(QuestionV2.Request) }),
      error: SessionNotFoundError,
    }).annotateMerge(
      named(
        "v2.session.question.list",
        "List session question requests",
        "Retrieve the questions of a session that wait for an answer.",
      ),
    ),
    HttpApiEndpoint.post("session.question.reply", `${root}/:requestID/reply`, {
      params: request,
      payload: QuestionV2.Reply,
      error: missing,
    }).annotateMerge(
      named("v2.session.question.reply", "Reply to pending question request", "Answer the questions of a session."),
    ),
    HttpApiEndpoint.post("session.question.reject", `${root}/:requestID/reject`, {
      params: request,
      error: missing,
    }).annotateMerge(
      named("v2.session.question.reject", "Reject pending question request", "Dismiss the questions of a session."),
    ),
  )
  .middleware(SessionLocationMiddleware)
  .add(
    HttpApiEndpoint.get("question.request.list", "/api/question/request", {
      query: LocationQuery,
      success: located(Array(QuestionV2.Request)),
    })
      .middleware(LocationMiddleware)
      .annotateMerge(
        named(
          "v2.question.request.list",
          "List pending question requests",
          "Retrieve the questions that wait for an answer at a location.",
        ),
      ),
  )
  .annotateMerge(
    OpenApi.annotations({ title: "session questions", description: "Experimental session question routes." }),
  ) {}
