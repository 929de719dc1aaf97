import type { Attachment } from "../Tool.ts"
import { MAX_ATTACHED_BYTES } from "./limits.ts"
import { ToolError } from "./ToolError.ts"

/** The files that a script's calls bring along. The engine keeps them until the script has ended. */
export const createAttachedFiles = () => {
  const files: Array<Attachment> = []
  let size = 0
  const add = (file: Attachment): void => {
    size += file.url.length
    if (size > MAX_ATTACHED_BYTES)
      throw new ToolError({
        message: `The files of this script are larger than the ${MAX_ATTACHED_BYTES} bytes that can be attached to its result.`,
      })
    files.push(file)
  }
  return { files, add }
}
