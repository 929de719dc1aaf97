import { Effect } from "effect"
import { isImageAttachment, MAX_ATTACHMENT_BYTES } from "../../session/MessageV2.ts"
import type { FilePartInput } from "../../session/record/FilePart.ts"
import { RefusedPrompt } from "../RefusedPrompt.ts"

const megabytes = MAX_ATTACHMENT_BYTES / 1024 / 1024

export const tooLarge = ({ filename = "A file" }: FilePartInput) =>
  new RefusedPrompt({
    message: `${filename} is too large: files that go along with a prompt can have ${megabytes} MB at most`,
  })

/** Refuses a file that is too large to go along with a prompt. Pictures are made smaller instead. */
export const requireSize = (part: FilePartInput, bytes: number) =>
  isImageAttachment(part.mime) || bytes <= MAX_ATTACHMENT_BYTES ? Effect.void : tooLarge(part)
