/** The beginning and the end of a text that is too long, with a note between them. */

export interface Budget {
  readonly maxLines: number
  readonly maxBytes: number
}

const linesOf = (text: string) => text.split("\n")

export const fits = (text: string, { maxLines, maxBytes }: Budget): boolean =>
  Buffer.byteLength(text) <= maxBytes && linesOf(text).length <= maxLines

/** Never cuts a character in two. */
const startOf = (text: string, bytes: number) => {
  const content = Buffer.from(text)
  let end = Math.min(bytes, content.length)
  while (end > 0 && end < content.length && (content[end]! & 0xc0) === 0x80) end--
  return content.toString("utf8", 0, end)
}

const endOf = (text: string, bytes: number) => {
  const content = Buffer.from(text)
  let start = Math.max(0, content.length - bytes)
  while (start < content.length && (content[start]! & 0xc0) === 0x80) start++
  return content.toString("utf8", start)
}

const bothEnds = (text: string, { maxLines, maxBytes }: Budget): readonly [head: string, tail: string] => {
  const lines = linesOf(text)
  const last = Math.floor(maxLines / 2)
  const isLong = lines.length > maxLines
  const head = isLong ? lines.slice(0, maxLines - last).join("\n") : text
  const tail = isLong && last > 0 ? lines.slice(-last).join("\n") : ""
  const sample = tail ? `${head}\n${tail}` : head
  if (Buffer.byteLength(sample) <= maxBytes) return [head, tail]
  return [startOf(sample, Math.ceil(maxBytes / 2)), endOf(sample, Math.floor(maxBytes / 2))]
}

export const boundedText = (text: string, marker: string, { maxLines, maxBytes }: Budget): string => {
  // Blank lines stand around the note.
  const room = { maxLines: maxLines - 4, maxBytes: maxBytes - Buffer.byteLength(marker) - 4 }
  if (room.maxLines <= 0 || room.maxBytes <= 0) return linesOf(startOf(marker, maxBytes)).slice(0, maxLines).join("\n")
  const [head, tail] = bothEnds(text, room)
  return [head, marker, ...(tail ? [tail] : [])].join("\n\n")
}
