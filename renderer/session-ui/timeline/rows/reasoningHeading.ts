const emphasis =
  /(?<![\p{L}\p{N}_])(\*{1,3}|_{1,3}|~{1,2})(?=\S)((?:(?!\1).|(?<=[\p{L}\p{N}])\1(?=[\p{L}\p{N}]))+)(?<=\S)\1(?![\p{L}\p{N}_])/gu

const withoutEmphasis = (text: string) => text.replace(emphasis, "$2")

/** Marks around words go, those inside names such as `read_file` stay. */
const cleanHeading = (text: string) => {
  const plain = text.replace(/`([^`]+)`/g, "$1").replace(/\[([^[\]]+)\]\([^()]+\)/g, "$1")
  // Emphasis may stand inside emphasis.
  return withoutEmphasis(withoutEmphasis(plain)).trim()
}

const htmlHeading = (text: string) => {
  const opening = /<h[1-6](?:\s[^<>]*)?>/i.exec(text)
  if (!opening) return ""
  const rest = text.slice(opening.index + opening[0].length)
  const end = rest.search(/<\/h[1-6]>/i)
  return end < 0 ? "" : cleanHeading(rest.slice(0, end).replace(/<[^<>]*>/g, " "))
}

/** A heading may be closed with the marks that it begins with. */
const withoutClosingMarks = (text: string) => {
  const trimmed = text.trimEnd()
  let end = trimmed.length
  while (trimmed[end - 1] === "#") end -= 1
  return end < trimmed.length && /\s/.test(trimmed[end - 1] ?? "") ? trimmed.slice(0, end) : trimmed
}

const atxHeading = (lines: readonly string[]) => {
  const opening = /^\s{0,3}#{1,6}[ \t]+(?=\S)/
  const line = lines.find((line) => opening.test(line))
  return line ? cleanHeading(withoutClosingMarks(line.replace(opening, ""))) : ""
}

const setextHeading = (lines: readonly string[]) => {
  const underlined = lines.find((line, index) => line !== "" && /^(=+|-+)\s*$/.test(lines[index + 1] ?? ""))
  return cleanHeading(underlined ?? "")
}

const boldLine = (lines: readonly string[]) => {
  const line = lines.map((line) => line.trim()).find((line) => /^(\*\*|__).+(\*\*|__)$/.test(line))
  return line ? cleanHeading(line.slice(2, -2)) : ""
}

/** What a model's reasoning is about, if it says so in a heading of any kind. */
export const reasoningHeading = (text: string): string | undefined => {
  const all = text.replace(/\r\n?/g, "\n")
  const lines = all.split("\n")
  return htmlHeading(all) || atxHeading(lines) || setextHeading(lines) || boldLine(lines) || undefined
}
