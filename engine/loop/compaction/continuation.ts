/** What the user's side says after a summary, so that the conversation goes on by itself. */
import { PartID } from "../../foundation/identifier/PartID.ts"
import { MessageID } from "../../foundation/identifier/MessageID.ts"
import { named } from "../../session/message/attachedText.ts"
import { isMedia } from "../../session/message/attachmentType.ts"
import type { User, WithParts } from "../../session/record/Message.ts"
import type { Part, TextPart } from "../../session/record/Part.ts"
import type { Plan, UserWithParts } from "./plan.ts"

const CONTINUE = "Continue if you have next steps, or stop and ask for clarification if you are unsure how to proceed."

/**
 * This goes before `CONTINUE` when the provider refused the last request, so that the model can
 * explain why it no longer sees the files.
 */
const MEDIA_REMOVED =
  "The previous request exceeded the provider's size limit due to large media attachments. The conversation was compacted and media files were removed from context. If the user was asking about attached images or files, explain that the attachments were too large to process and suggest they try again with smaller or fewer files."

/** The conversation goes on under the same conditions. */
const following = ({ sessionID, agent, model }: User, prompt: User | undefined, created: number): User => ({
  id: MessageID.ascending(),
  role: "user",
  sessionID,
  time: { created },
  agent,
  model,
  format: prompt?.format,
  tools: prompt?.tools,
  system: prompt?.system,
})

/** The same once more. Of what was refused as too long, pictures and documents are only named. */
export const replayed = ({ info, parts }: UserWithParts, wasRefused: boolean, created: number): WithParts => {
  // The prompt is passed twice because it gives both the agent and model and the format, tools and
  // system text.
  const message = following(info, info, created)
  // A function, so that each part gets an id of its own.
  const place = () => ({ id: PartID.ascending(), sessionID: message.sessionID, messageID: message.id })
  // A refused picture "big.png" becomes the text "[Attached image/png: big.png]". Other parts stay
  // as they are, but `place()` is spread last and replaces the old ids.
  const copy = (part: Part): Part =>
    wasRefused && part.type === "file" && isMedia(part.mime)
      ? { ...place(), type: "text", text: named(part.mime, part.filename) }
      : { ...part, ...place() }
  // A message with a compaction part counts as a request for a summary, not as a prompt, so such
  // parts are dropped.
  return { info: message, parts: parts.filter(({ type }) => type !== "compaction").map(copy) }
}

export const continuation = ({ request, prompt }: Plan, overflow: boolean, created: number): WithParts => {
  // Agent and model come from the request for the summary, the other conditions from the prompt
  // that it interrupted. Without such a prompt they stay undefined.
  const message = following(request.info, prompt, created)
  const part: TextPart = {
    id: PartID.ascending(),
    sessionID: message.sessionID,
    messageID: message.id,
    type: "text",
    text: overflow ? `${MEDIA_REMOVED}\n\n${CONTINUE}` : CONTINUE,
    synthetic: true,
    metadata: { compaction_continue: true },
    time: { start: Date.now(), end: Date.now() },
  }
  return { info: message, parts: [part] }
}
