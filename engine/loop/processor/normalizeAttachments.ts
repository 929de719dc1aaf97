import { Effect } from "effect"
import type { FilePart } from "../../session/record/FilePart.ts"
import * as Images from "../Images.ts"
import type { ToolOutput } from "./ToolCalls.ts"

const note = (omitted: number) =>
  `\n\n[${omitted} ${omitted === 1 ? "image" : "images"} omitted: could not be resized below the image size limit.]`

/** Leaves out pictures that are too large for any model, and says so. */
export const normalizeAttachments = Effect.fnUntraced(function* (result: ToolOutput, images: Images.Interface) {
  const { attachments = [], output } = result
  const fitting = (part: FilePart) =>
    part.mime.startsWith("image/")
      ? images
          .normalize(part)
          .pipe(Effect.catch((error) => Effect.succeed(error instanceof Images.ResizerUnavailable ? part : undefined)))
      : Effect.succeed(part)
  const kept = (yield* Effect.forEach(attachments, fitting)).filter((part) => part !== undefined)
  const omitted = attachments.length - kept.length
  return {
    ...result,
    output: omitted > 0 ? output + note(omitted) : output,
    attachments: kept.length > 0 ? kept : undefined,
  }
})
