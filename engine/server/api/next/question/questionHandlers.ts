import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import type { SessionID } from "../../../../foundation/identifier/SessionID.ts"
import * as QuestionV2 from "../../../../session/next/QuestionV2.ts"
import { QuestionNotFoundError } from "../../../answer/apiErrors.ts"
import { answerHere, here } from "../../../instance/RequestPlace.ts"
import { ServerApi } from "../ServerApi.ts"

interface Owned {
  readonly sessionID: SessionID
  readonly requestID: QuestionV2.ID
}

const missingRequest = ({ requestID }: Pick<Owned, "requestID">) =>
  new QuestionNotFoundError({ requestID, message: `Question request not found: ${requestID}` })

const openIn = (sessionID: SessionID) =>
  Effect.map(QuestionV2.use.list(), (all) => all.filter((request) => request.sessionID === sessionID))

/** Another session's question stays open. */
const settle = <R>({ sessionID, requestID }: Owned, answer: Effect.Effect<void, QuestionV2.NotFoundError, R>) =>
  here(
    QuestionV2.node,
    Effect.gen(function* () {
      const open = yield* openIn(sessionID)
      if (!open.some(({ id }) => id === requestID)) return yield* missingRequest({ requestID })
      return yield* Effect.mapError(answer, missingRequest)
    }),
  )

export const questionHandlers = HttpApiBuilder.group(ServerApi, "server.question", (handlers) =>
  handlers.handleAll({
    "question.request.list": Effect.fn("QuestionsHttpApi.requests")(() =>
      answerHere(QuestionV2.node, QuestionV2.use.list()),
    ),
    "session.question.list": Effect.fn("QuestionsHttpApi.list")(function* ({ params: { sessionID } }) {
      return { data: yield* here(QuestionV2.node, openIn(sessionID)) }
    }),
    "session.question.reply": Effect.fn("QuestionsHttpApi.reply")(({ params, payload: { answers } }) =>
      settle(params, QuestionV2.use.reply({ requestID: params.requestID, answers })),
    ),
    "session.question.reject": Effect.fn("QuestionsHttpApi.reject")(({ params }) =>
      settle(params, QuestionV2.use.reject(params.requestID)),
    ),
  }),
)
