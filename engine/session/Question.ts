/**
 * Puts questions to the user and waits for the answers, one list for each question:
 *
 *     const [[fruit]] = yield* questions.ask({ sessionID, questions: [{ question: "Which fruit?", header: "Fruit", options }] })
 */
import { Context, Effect, Layer, Schema } from "effect"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import { MessageID } from "../foundation/identifier/MessageID.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import * as OpenQuestions from "./question/OpenQuestions.ts"
import { questionRecords, type Questions } from "./question/questionRecords.ts"

export const { ID, Option, Prompt, Info, Tool, Request, Answer, Reply, Asked, Replied, Rejected, Definitions } =
  questionRecords({ prefix: "Question", brand: "QuestionID", event: "question", messageID: MessageID })
export type ID = typeof ID.Type
export type Prompt = typeof Prompt.Type
export type Info = typeof Info.Type
export type Request = typeof Request.Type

/** The model reads the message. The loop stops there. */
export class RejectedError extends Schema.TaggedError<RejectedError>()("QuestionRejectedError", {}) {
  override get message() {
    return "The user dismissed this question"
  }
}

export class NotFoundError extends Schema.TaggedError<NotFoundError>()("Question.NotFoundError", { requestID: ID }) {}

export type Interface = Questions<Request, RejectedError, NotFoundError>

export class Service extends Context.Service<Service, Interface>()("@tessaret/Question") {}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const events = yield* EventV2Bridge.Service
    const open = OpenQuestions.make({
      asked: (request: Request) => events.publish(Asked, request),
      replied: ({ sessionID, id }, answers) => events.publish(Replied, { sessionID, requestID: id, answers }),
      rejected: ({ sessionID, id }) => events.publish(Rejected, { sessionID, requestID: id }),
      rejection: () => new RejectedError(),
    })
    const state = yield* InstanceState.make(() => Effect.withSpan(open, "Question.state"))

    const unknown = Effect.fnUntraced(function* (message: string, requestID: ID) {
      yield* Effect.logWarning(message, { requestID })
      return yield* new NotFoundError({ requestID })
    })

    return Service.of({
      ask: Effect.fn("Question.ask")(function* (input) {
        const request = { id: ID.ascending(), ...input }
        yield* Effect.logInfo("asking", { id: request.id, questions: input.questions.length })
        return yield* (yield* InstanceState.get(state)).ask(request)
      }),
      reply: Effect.fn("Question.reply")(function* ({ requestID, answers }) {
        const found = yield* (yield* InstanceState.get(state)).reply(requestID, answers)
        if (!found) return yield* unknown("reply for unknown request", requestID)
        yield* Effect.logInfo("replied", { requestID, answers })
      }),
      reject: Effect.fn("Question.reject")(function* (requestID) {
        const found = yield* (yield* InstanceState.get(state)).reject(requestID)
        if (!found) return yield* unknown("reject for unknown request", requestID)
        yield* Effect.logInfo("rejected", { requestID })
      }),
      list: Effect.fn("Question.list")(() => InstanceState.use(state, ({ list }) => list())),
    })
  }),
)

export const node = LayerNode.make({ service: Service, layer, deps: [EventV2Bridge.node] })

export const use = serviceUse(Service)
