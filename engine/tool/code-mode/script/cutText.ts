/** The beginning of a text that takes so many bytes at most, with whole characters only. */
export const cutText = (text: string, maxBytes: number): string => {
  // No character takes less than a byte.
  const bytes = Buffer.from(text.slice(0, maxBytes))
  let end = Math.min(maxBytes, bytes.length)
  while (end < bytes.length && (bytes[end]! & 0xc0) === 0x80) end -= 1
  return bytes.toString("utf8", 0, end)
}
