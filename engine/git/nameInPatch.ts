/** Which file a patch is about. */

const escapes: Readonly<Record<string, string>> = { a: "\x07", b: "\b", t: "\t", n: "\n", v: "\v", f: "\f", r: "\r" }

/** Git puts unusual names in quotes, and escapes what would end them. */
const quoted = /^"((?:[^"\\]|\\.)*)"/s

/** A control character without a letter of its own is written as three octal digits. */
const unescape = (code: string) =>
  code.length === 3 ? String.fromCharCode(Number.parseInt(code, 8)) : (escapes[code] ?? code)

const unquote = (text: string) => text.replace(/\\([0-7]{3}|.)/gs, (_, code: string) => unescape(code))

/** The name that a text begins with, and what follows it. */
const readName = (text: string, end: RegExp) => {
  const found = quoted.exec(text)
  return found ? unquote(found[1]!) : text.split(end, 1)[0]!
}

const withoutSide = (path: string) => (path === "/dev/null" ? undefined : path.replace(/^[ab]\//, ""))

const lineAfter = (patch: string, start: string) => {
  const line = patch.split("\n", 8).find((each) => each.startsWith(start))
  return line?.slice(start.length)
}

const nameAfter = (patch: string, start: string) => {
  const text = lineAfter(patch, start)
  return text === undefined ? undefined : withoutSide(readName(text, /\t/))
}

/** Binary files and mere changes of the mode are named here only. */
const nameInHeader = (patch: string) => {
  const names = lineAfter(patch, "diff --git ")
  if (names === undefined) return undefined
  const first = quoted.exec(names)
  const second = first ? names.slice(first[0].length).trimStart() : names.slice(names.indexOf(" b/") + 1)
  return second === "" || (!first && !names.includes(" b/")) ? undefined : withoutSide(readName(second, /$/))
}

export const nameInPatch = (patch: string): string | undefined =>
  nameAfter(patch, "+++ ") ?? nameAfter(patch, "--- ") ?? nameInHeader(patch)
