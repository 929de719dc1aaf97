/** Questions to the user, with answers to choose from. The model reads the descriptions: it writes the questions. */
import { type Effect, Schema } from "effect"
import * as Event from "../../foundation/event/Event.ts"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import * as Identifier from "../../foundation/identifier/Identifier.ts"
import { identifierSchema } from "../../foundation/identifier/identifierSchema.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"

const { Boolean, String } = Schema

/** The labels that the user chose, or the user's own words. */
export type Answers = ReadonlyArray<ReadonlyArray<string>>

interface Generation<Brand extends string, Type extends string, MessageID> {
  /** How the names of the records begin in documents of the HTTP API. */
  readonly prefix: string
  readonly brand: Brand
  /** How the types of the events begin. */
  readonly event: Type
  readonly messageID: MessageID
}

/** The records and events of one generation. */
export const questionRecords = <
  const Brand extends string,
  const Type extends string,
  MessageID extends Schema.Codec<string, string>,
>({
  prefix,
  brand,
  event,
  messageID,
}: Generation<Brand, Type, MessageID>) => {
  const id = identifierSchema("que", brand)
  const ID = Object.assign(id, { ascending: () => id.make(Identifier.ascending("question")) })

  const Option = Schema.Struct({
    label: String.annotate({ description: "Display text (1-5 words, concise)" }),
    description: String.annotate({ description: "Explanation of choice" }),
  }).annotate({ identifier: `${prefix}Option` })

  const prompt = {
    question: String.annotate({ description: "Complete question" }),
    header: String.annotate({ description: "Very short label (max 30 chars)" }),
    options: Schema.Array(Option).annotate({ description: "Available choices" }),
    multiple: optionalOmitted(Boolean.annotate({ description: "Allow selecting multiple choices" })),
  }

  const Info = Schema.Struct({
    ...prompt,
    custom: optionalOmitted(Boolean.annotate({ description: "Allow typing a custom answer (default: true)" })),
  }).annotate({ identifier: `${prefix}Info` })

  const Tool = Schema.Struct({ messageID, callID: String }).annotate({ identifier: `${prefix}Tool` })

  const Answer = Schema.Array(String).annotate({ identifier: `${prefix}Answer` })

  const Request = Schema.Struct({
    id: ID,
    sessionID: SessionID,
    questions: Schema.Array(Info).annotate({ description: "Questions to ask" }),
    tool: optionalOmitted(Tool),
  }).annotate({ identifier: `${prefix}Request` })

  const answered = { sessionID: SessionID, requestID: ID }
  const Asked = Event.define({ type: `${event}.asked`, schema: Request.fields })
  const Replied = Event.define({ type: `${event}.replied`, schema: { ...answered, answers: Schema.Array(Answer) } })
  const Rejected = Event.define({ type: `${event}.rejected`, schema: answered })

  return {
    ID,
    Option,
    /** As a model writes it. */
    Prompt: Schema.Struct(prompt).annotate({ identifier: `${prefix}Prompt` }),
    Info,
    /** The tool call that asks. */
    Tool,
    Request,
    Answer,
    Reply: Schema.Struct({
      answers: Schema.Array(Answer).annotate({
        description: "User answers in order of questions (each answer is an array of selected labels)",
      }),
    }).annotate({ identifier: `${prefix}Reply` }),
    Asked,
    Replied,
    Rejected,
    Definitions: Event.inventory(Asked, Replied, Rejected),
  }
}

/** What the services of both generations do. */
export interface Questions<Request extends { readonly id: string }, RejectedError, NotFoundError> {
  /** Neither the number of answers nor their words are checked. */
  readonly ask: (input: Omit<Request, "id">) => Effect.Effect<Answers, RejectedError>
  readonly reply: (input: {
    readonly requestID: Request["id"]
    readonly answers: Answers
  }) => Effect.Effect<void, NotFoundError>
  readonly reject: (requestID: Request["id"]) => Effect.Effect<void, NotFoundError>
  /** What waits for an answer in the current directory, the oldest first. */
  readonly list: () => Effect.Effect<ReadonlyArray<Request>>
}
