/** What somebody sends into a session, with the files and agents that the text names. */
import { isDeepStrictEqual } from "node:util"
import { Schema } from "effect"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"

const { Finite, String, Struct } = Schema

/** Where the text names something. */
export const Source = Struct({ start: Finite, end: Finite, text: String }).annotate({ identifier: "Prompt.Source" })
export type Source = typeof Source.Type

const fileAttachment = Struct({
  uri: String,
  mime: String,
  name: optionalOmitted(String),
  description: optionalOmitted(String),
  source: optionalOmitted(Source),
}).annotate({ identifier: "Prompt.FileAttachment" })

export const FileAttachment = Object.assign(fileAttachment, {
  /** Leaves out what the input has beside. */
  create: ({ uri, mime, name, description, source }: typeof fileAttachment.Type) =>
    fileAttachment.make({ uri, mime, name, description, source }),
})
export type FileAttachment = typeof fileAttachment.Type

export const AgentAttachment = Struct({ name: String, source: optionalOmitted(Source) }).annotate({
  identifier: "Prompt.AgentAttachment",
})
export type AgentAttachment = typeof AgentAttachment.Type

const content = {
  text: String,
  files: optionalOmitted(Schema.Array(FileAttachment)),
  agents: optionalOmitted(Schema.Array(AgentAttachment)),
}

const prompt = Struct(content).annotate({ identifier: "Prompt" })
export type Prompt = typeof prompt.Type

const encode = Schema.encodeSync(prompt)

export const Prompt = Object.assign(prompt, {
  equivalence: (one: Prompt, other: Prompt): boolean => isDeepStrictEqual(encode(one), encode(other)),
  /** Of a message that carries the same fields. */
  fromUserMessage: ({ text, files, agents }: Prompt): Prompt =>
    prompt.make({ text, ...(files && { files }), ...(agents && { agents }) }),
})
