/**
 * What goes over the WebSocket of a terminal. A page first gets what it missed, then one binary frame with its position,
 * and from then on whatever the program prints. With that position and the length of what came after it, it can come back.
 */

/** Positions and lengths are those of JavaScript's texts. */
export const REPLAY_CHUNK = 64 * 1024

const endsInCharacter = (text: string, end: number) => /[\uD800-\uDBFF]/.test(text.charAt(end - 1))

/** The text in pieces for one frame each. A character is never cut in two, since a frame couldn't hold its halves. */
export const chunks = (text: string): ReadonlyArray<string> => {
  const pieces: Array<string> = []
  for (let start = 0; start < text.length;) {
    const end = start + REPLAY_CHUNK
    const piece = text.slice(start, end < text.length && endsInCharacter(text, end) ? end - 1 : end)
    pieces.push(piece)
    start += piece.length
  }
  return pieces
}

export const metaFrame = (cursor: number): Uint8Array =>
  new Uint8Array([0, ...new TextEncoder().encode(JSON.stringify({ cursor }))])

const strict = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true })

/** Nothing for bytes that are no text. */
export const decodeInput = (message: string | Uint8Array): string | undefined => {
  if (typeof message === "string") return message
  try {
    return strict.decode(message)
  } catch {
    return undefined
  }
}
