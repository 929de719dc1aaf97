/** The same as `Question`, for the newer generation of sessions. */
import { Context, Effect, Layer, Schema } from "effect"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import * as Location from "../../foundation/event/Location.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as OpenQuestions from "../question/OpenQuestions.ts"
import { questionRecords, type Questions } from "../question/questionRecords.ts"

export const { ID, Option, Prompt, Info, Tool, Request, Answer, Reply, Asked, Replied, Rejected, Definitions } =
  questionRecords({ prefix: "QuestionV2.", brand: "QuestionV2.ID", event: "question.v2", messageID: Schema.String })
export type ID = typeof ID.Type
export type Prompt = typeof Prompt.Type
export type Info = typeof Info.Type
export type Request = typeof Request.Type

export class RejectedError extends Schema.TaggedError<RejectedError>()("QuestionV2.RejectedError", {}) {
  override get message() {
    return "The user dismissed this question"
  }
}

export class NotFoundError extends Schema.TaggedError<NotFoundError>()("QuestionV2.NotFoundError", { requestID: ID }) {}

export type Interface = Questions<Request, RejectedError, NotFoundError>

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/Question") {}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const events = yield* EventV2.Service
    const here = Effect.provideService(Location.Service, yield* Location.Service)
    const open = yield* OpenQuestions.make({
      asked: (request: Request) => here(events.publish(Asked, request)),
      replied: ({ sessionID, id }, answers) => here(events.publish(Replied, { sessionID, requestID: id, answers })),
      rejected: ({ sessionID, id }) => here(events.publish(Rejected, { sessionID, requestID: id })),
      rejection: () => new RejectedError(),
    })

    const found = (requestID: ID) => (isOpen: boolean) =>
      isOpen ? Effect.void : Effect.fail(new NotFoundError({ requestID }))

    return Service.of({
      ask: Effect.fn("QuestionV2.ask")((input) => Effect.suspend(() => open.ask({ id: ID.ascending(), ...input }))),
      reply: Effect.fn("QuestionV2.reply")(({ requestID, answers }) =>
        Effect.flatMap(open.reply(requestID, answers), found(requestID)),
      ),
      reject: Effect.fn("QuestionV2.reject")((requestID) => Effect.flatMap(open.reject(requestID), found(requestID))),
      list: Effect.fn("QuestionV2.list")(() => Effect.sync(open.list)),
    })
  }),
)

export const node = makeLocationNode({ service: Service, layer, deps: [EventV2.node, Location.node] })

export const use = serviceUse(Service)
