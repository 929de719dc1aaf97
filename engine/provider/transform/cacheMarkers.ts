/** Marks how far a prompt stays the same, for models that only remember what they are told to. */
import { deepMerge } from "../deepMerge.ts"
import type * as ProviderV1 from "../ProviderV1.ts"
import { isApproval, type Message, type Messages, type Part } from "./Message.ts"

type Model = Pick<ProviderV1.Model, "id" | "providerID" | "api">

const ephemeral = { type: "ephemeral" }

/** Each client package reads its own. */
const marker = {
  anthropic: { cacheControl: ephemeral },
  openrouter: { cacheControl: ephemeral },
  bedrock: { cachePoint: { type: "default" } },
  openaiCompatible: { cache_control: ephemeral },
  copilot: { copilot_cache_control: ephemeral },
  alibaba: { cacheControl: ephemeral },
}

/**
 * Sets the markers of all packages at once, so it needn't know which one will send the request.
 * Other options of the owner are kept, and the owner itself is copied.
 */
const marked = <A extends Part | Message>(owner: A): A => ({
  ...owner,
  providerOptions: deepMerge(owner.providerOptions ?? {}, marker),
})

/**
 * For these the marker goes on the message as a whole, for the others on its last part.
 */
const marksMessages = ({ providerID, api }: Model) =>
  providerID === "anthropic" || providerID.includes("bedrock") || api.npm === "@ai-sdk/amazon-bedrock"

const markLastPart = (message: Message): Message => {
  const { content } = message
  const last = typeof content === "string" ? undefined : content.at(-1)
  // Plain text, an empty list and a closing approval offer no part that could carry options, so
  // the message is marked instead.
  if (!last || isApproval(last)) return marked(message)
  return { ...message, content: [...content.slice(0, -1), marked(last)] as ReadonlyArray<Part> }
}

export const applyCaching = (messages: Messages, model: Model): Messages => {
  // At most four messages: the first two of the system and the last two of the rest. From s1, s2,
  // s3, u1, a1, u2 it takes s1, s2, a1 and u2.
  const chosen = new Set([
    ...messages.filter(({ role }) => role === "system").slice(0, 2),
    ...messages.filter(({ role }) => role !== "system").slice(-2),
  ])
  const mark = marksMessages(model) ? marked<Message> : markLastPart
  // The set compares by identity, so it must hold the objects of `messages` themselves. Copying
  // them between the choice and this line would leave all unmarked.
  return messages.map((message) => (chosen.has(message) ? mark(message) : message))
}

/** The family needs markers, and nobody else sets them. */
export const needsMarkers = ({ id, providerID, api }: Model, options: Readonly<Record<string, unknown>>): boolean => {
  // One sign is enough, so a Claude model is also recognised by its id when another provider
  // serves it. The ids are matched in lower case only.
  const isAnthropic =
    ["anthropic", "google-vertex-anthropic"].includes(providerID) ||
    [api.id, id].some((name) => /anthropic|claude/.test(name)) ||
    ["@ai-sdk/anthropic", "@ai-sdk/alibaba"].includes(api.npm)
  // With `cacheControl` among the request's options, these two packages get no markers on single
  // messages. For any other package the option changes nothing here.
  const isAutomatic =
    Boolean(options["cacheControl"]) && ["@ai-sdk/anthropic", "@ai-sdk/google-vertex/anthropic"].includes(api.npm)
  return isAnthropic && api.npm !== "@ai-sdk/gateway" && !isAutomatic
}
