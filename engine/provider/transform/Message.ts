/** Messages on their way to the model SDK or within it, as far as providers are particular about them. */

export type ProviderOptions = Readonly<Record<string, unknown>>

export interface Part {
  readonly type: string
  readonly providerOptions?: ProviderOptions | undefined
  readonly [field: string]: unknown
}

export interface Message {
  readonly role: "system" | "user" | "assistant" | "tool"
  readonly content: string | ReadonlyArray<Part>
  readonly providerOptions?: ProviderOptions | undefined
}

export type Messages = ReadonlyArray<Message>

export const mapParts = (message: Message, change: (part: Part) => Part): Message =>
  typeof message.content === "string" ? message : { ...message, content: message.content.map(change) }

/** The SDK reads no options of these. */
export const isApproval = ({ type }: Part): boolean =>
  type === "tool-approval-request" || type === "tool-approval-response"

/** Changes the options of every message and of every part that can have some. */
export const mapProviderOptions = (
  messages: Messages,
  change: (options: ProviderOptions) => ProviderOptions,
): Messages => {
  const changed = <A extends Part | Message>(owner: A): A =>
    owner.providerOptions ? { ...owner, providerOptions: change(owner.providerOptions) } : owner
  return messages.map((message) => mapParts(changed(message), (part) => (isApproval(part) ? part : changed(part))))
}
