import { writtenIn } from "../../session/message/attachedText.ts"

/** The text that a data URL stands for; nothing if it has no content. Throws if it can't be decoded. */
export const decodeDataUrl = (url: string): string => {
  const comma = url.indexOf(",")
  if (comma < 0) return ""
  const content = url.slice(comma + 1)
  return url.slice(0, comma).includes(";base64")
    ? (writtenIn(Buffer.from(content, "base64")) ?? "This file is no text.")
    : decodeURIComponent(content)
}
