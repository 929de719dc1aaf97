/** Anything shorter would blank ordinary words. */
export const shortest = 8

const inJson = (text: string) => JSON.stringify(text).slice(1, -1)

/**
 * The digits that the text always has within a longer one, such as the name and password of a request. Its place there
 * decides which of three ways it is written.
 */
const inBase64 = (text: string): readonly string[] =>
  [0, 1, 2].flatMap((before) => {
    const bytes = Buffer.concat([Buffer.alloc(before), Buffer.from(text)])
    const [start, end] = [Math.ceil((before * 8) / 6), Math.floor((bytes.length * 8) / 6)]
    const digits = (["base64", "base64url"] as const).map((alphabet) => bytes.toString(alphabet).slice(start, end))
    return digits.filter(({ length }) => length >= shortest)
  })

/** The ways in which files write a text. */
const spellings: readonly ((text: string) => string | readonly string[])[] = [
  (text) => text,
  // Between single quotes, where only these are escaped.
  (text) => text.replaceAll("\\", "\\\\"),
  inJson,
  // A JSON text within another.
  (text) => inJson(inJson(text)),
  // Each part of an address has characters of its own to escape.
  (text) => encodeURIComponent(text.toWellFormed()),
  (text) => new URLSearchParams([["", text]]).toString().slice("=".length),
  (text) => Object.assign(new URL("https://localhost"), { password: text }).password,
  inBase64,
  // As Windows has texts in its memory, and so in the dump of a crash.
  (text) => Buffer.from(text, "utf16le").toString("latin1"),
]

/** A secret in every way that it may stand in a file, also line by line, since logs indent their lines. */
export const spellingsOf = (secret: string): readonly string[] => {
  const lines = secret.split(/\r?\n/).filter((line) => line.length >= shortest)
  return [secret, ...lines].flatMap((text) => spellings.flatMap((spell) => spell(text)))
}
