/** One broken letter in so many is damage. More of them are another encoding. */
const LETTERS_FOR_EACH_DAMAGE = 500

/**
 * The text of a file that doesn't say how it is written. Unicode is recognised; what is none comes from a Chinese Windows
 * program.
 */
export const decodeText = (bytes: Uint8Array): string => {
  const [first, second] = bytes
  if (first === 0xff && second === 0xfe) return new TextDecoder("utf-16le").decode(bytes)
  if (first === 0xfe && second === 0xff) return new TextDecoder("utf-16be").decode(bytes)
  const text = new TextDecoder().decode(bytes)
  const damages = text.split("\ufffd").length - 1
  return damages * LETTERS_FOR_EACH_DAMAGE <= text.length ? text : new TextDecoder("gb18030").decode(bytes)
}
