import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Question from "../../../session/Question.ts"
import { QuestionNotFoundError } from "../../answer/apiErrors.ts"
import { InstanceApi } from "../InstanceApi.ts"

const unknownQuestion = ({ requestID }: Question.NotFoundError) =>
  new QuestionNotFoundError({ requestID, message: `Question request not found: ${requestID}` })

export const questionHandlers = HttpApiBuilder.group(
  InstanceApi,
  "question",
  Effect.fnUntraced(function* (handlers) {
    const questions = yield* Question.Service
    return handlers.handleAll({
      list: Effect.fn("QuestionHttpApi.list")(() => questions.list()),
      reply: Effect.fn("QuestionHttpApi.reply")(({ params, payload }) =>
        Effect.as(Effect.mapError(questions.reply({ ...params, ...payload }), unknownQuestion), true),
      ),
      reject: Effect.fn("QuestionHttpApi.reject")(({ params }) =>
        Effect.as(Effect.mapError(questions.reject(params.requestID), unknownQuestion), true),
      ),
    })
  }),
)
