import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import { BadRequest } from "effect/http-api/HttpApiError"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import * as Question from "../../../session/Question.ts"
import { QuestionNotFoundError } from "../../answer/apiErrors.ts"
import { InstanceContextMiddleware } from "../../instance/InstanceContext.ts"
import { WorkspaceRoutingQueryFields } from "../../instance/requestLocation.ts"
import { described, named } from "../endpoint.ts"

const root = "/question"
const query = WorkspaceRoutingQueryFields
const params = { requestID: Question.ID }
const error = [BadRequest, QuestionNotFoundError] as const

export class QuestionGroup extends HttpApiGroup.make("question")
  .add(
    HttpApiEndpoint.get("list", root, {
      query,
      success: described(Schema.Array(Question.Request), "List of pending questions"),
    }).annotateMerge(
      named("question.list", "List pending questions", "Get all pending question requests across all sessions."),
    ),
    HttpApiEndpoint.post("reply", `${root}/:requestID/reply`, {
      params,
      query,
      payload: Question.Reply,
      success: described(Schema.Boolean, "Question answered successfully"),
      error,
    }).annotateMerge(
      named(
        "question.reply",
        "Reply to question request",
        "Provide answers to a question request from the AI assistant.",
      ),
    ),
    HttpApiEndpoint.post("reject", `${root}/:requestID/reject`, {
      params,
      query,
      success: described(Schema.Boolean, "Question rejected successfully"),
      error,
    }).annotateMerge(
      named("question.reject", "Reject question request", "Reject a question request from the AI assistant."),
    ),
  )
  .middleware(InstanceContextMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "question", description: "Question routes." })) {}
