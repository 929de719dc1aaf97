import type { Limits } from "../Truncate.ts"

/** The last bytes of a text, from the beginning of a character. */
const lastBytes = (text: string, size: number): string => {
  const bytes = Buffer.from(text)
  let start = Math.max(0, bytes.length - size)
  while (((bytes[start] ?? 0) & 0xc0) === 0x80) start++
  return bytes.toString("utf8", start)
}

/** The last lines that fit the limits, or the end of a line that is too long alone. Nothing if all of the text fits. */
export const tail = (text: string, { maxLines, maxBytes }: Limits): string | undefined => {
  const lines = text.split("\n")
  if (lines.length <= maxLines && Buffer.byteLength(text) <= maxBytes) return undefined
  const kept: Array<string> = []
  let room = maxBytes
  for (const line of lines.toReversed()) {
    if (kept.length >= maxLines) break
    if (kept.length > 0) room--
    const size = Buffer.byteLength(line)
    if (size > room) {
      if (kept.join("") === "") kept.push(lastBytes(line, room))
      break
    }
    room -= size
    kept.push(line)
  }
  return kept.toReversed().join("\n")
}
