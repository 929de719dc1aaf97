import { unescape } from "node:querystring"

const secretName = /token|secret|passw|passphrase|credential|api_?key|authorization|cookie|(?:key|_pass|_pat|_pwd)$/i

/** Anything shorter would blank ordinary words. */
const shortest = 8

/**
 * The secrets among named values, such as those of an environment: texts whose name says so, also within a JSON text, and
 * the passwords of addresses.
 */
export const secretsIn = (values: object): readonly string[] =>
  Object.entries(values).flatMap(([name, value]) => secretsOf(name, value))

const secretsOf = (name: string, value: unknown): readonly string[] => {
  if (typeof value === "object" && value !== null) return secretsIn(value)
  if (typeof value !== "string") return []
  return [
    ...(secretName.test(name) && value.length >= shortest ? [value] : []),
    ...secretsIn(objectIn(value) ?? {}),
    ...passwordIn(value),
  ]
}

const objectIn = (text: string): object | undefined => {
  if (!/^\s*[{[]/.test(text)) return undefined
  try {
    return JSON.parse(text) as object
  } catch {
    return undefined
  }
}

const passwordIn = (address: string): readonly string[] => {
  const written = /^[a-z][a-z\d+.-]*:\/\/[^/?#:@]*:([^/?#]+)@/i.exec(address)?.[1]
  if (written === undefined) return []
  // A short one is found at its place in the address only.
  return [`:${written}@`, ...[written, unescape(written)].filter(({ length }) => length >= shortest)]
}

const inJson = (text: string) => JSON.stringify(text).slice(1, -1)

/** The ways in which files write a text. */
const spellings: readonly ((text: string) => string)[] = [
  (text) => text,
  // Between single quotes, where only these are escaped.
  (text) => text.replaceAll("\\", "\\\\"),
  inJson,
  // A JSON text within another.
  (text) => inJson(inJson(text)),
  (text) => encodeURIComponent(text.toWellFormed()),
  // As Windows has texts in its memory, and so in the dump of a crash.
  (text) => Buffer.from(text, "utf16le").toString("latin1"),
]

/** A secret in every way that it may stand in a file, also line by line, since logs indent their lines. */
export const spellingsOf = (secret: string): readonly string[] => {
  const lines = secret.split(/\r?\n/).filter((line) => line.length >= shortest)
  return [secret, ...lines].flatMap((text) => spellings.map((spell) => spell(text)))
}
