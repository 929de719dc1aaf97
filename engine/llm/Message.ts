/*
 * Builds the messages of a conversation from loose input. The role helpers all go through `make`,
 * which brings the content into list form and constructs a validated `Message`. Whatever the
 * caller passed, readers of a message therefore find a list of parts.
 */
import { Schema } from "effect"
import { ContentPart, listOf, TextPart, type ToolResultInput, ToolResultPart } from "./Content.ts"
import { JsonObject } from "./Options.ts"

export const MessageRole = Schema.Literals(["system", "user", "assistant", "tool"])
export type MessageRole = typeof MessageRole.Type

type ContentInput = string | ContentPart | ReadonlyArray<ContentPart>

export interface MessageInput {
  readonly id?: string | undefined
  readonly role: MessageRole
  readonly content: ContentInput
  readonly metadata?: JsonObject | undefined
  readonly native?: JsonObject | undefined
}

/** A message of the role "system" tells the model something new within the conversation. */
export class Message extends Schema.Class<Message>("LLM.Message")({
  id: Schema.optional(Schema.String),
  role: MessageRole,
  content: Schema.Array(ContentPart),
  /** The caller's own. */
  metadata: Schema.optional(JsonObject),
  /** Extras for one provider. */
  native: Schema.optional(JsonObject),
}) {
  static text(text: string): TextPart {
    return TextPart.make({ text })
  }

  static content(input: ContentInput): ReadonlyArray<ContentPart> {
    // A string becomes a text part by way of `Message.text`; a lone part is put in a list.
    return listOf(input, Message.text)
  }

  static override make(input: Message | MessageInput): Message {
    // A finished message is returned as the same object, so callers may pass either form without a
    // copy being made.
    return input instanceof Message ? input : new Message({ ...input, content: Message.content(input.content) })
  }

  static user(content: ContentInput): Message {
    return Message.make({ role: "user", content })
  }

  static assistant(content: ContentInput): Message {
    return Message.make({ role: "assistant", content })
  }

  static system(content: ContentInput): Message {
    return Message.make({ role: "system", content })
  }

  static tool(result: ToolResultPart | ToolResultInput): Message {
    // A finished part carries a `type` and its input does not, which tells the two apart. `{ id,
    // name, result }` is first made into a part; either way the message holds exactly one.
    return Message.make({ role: "tool", content: "type" in result ? result : ToolResultPart.make(result) })
  }
}
