/**
 * Compares paths with a glob: `*` and `?` stand for characters of one name, `**` for any number of folders, `[a-z]` and
 * `[!a-z]` for one character, `{a,b}` for one or the other. All else means itself, as the parentheses of `app/(auth)`, and
 * brackets may do so too: `[id].ts` is also the file of that name.
 *
 * No pattern takes long: only the last star is ever tried again, and the last `**`.
 */
import { lookOf } from "./lookOf.ts"
import { matchesRow } from "./matchesRow.ts"

interface Options {
  /** Lets wildcards match names that begin with a dot. */
  readonly dot?: boolean
}

type Token = "*" | "?" | Member

interface Member {
  readonly has: (character: string) => boolean
  /** Only a written dot is meant for hidden names, not one of several characters. */
  readonly isDot?: boolean
}

/** One that stands for several names is written in more than one way. */
type Name = "**" | ReadonlyArray<ReadonlyArray<Token>>

const mostAlternatives = 1000

const range = (text: string): ReadonlyArray<string> | undefined => {
  const [, from = "", to = ""] = /^(-?\d+|[a-z])\.\.(-?\d+|[a-z])$/i.exec(text) ?? []
  const isNumeric = !Number.isNaN(Number(from)) && !Number.isNaN(Number(to))
  const [first, last] = isNumeric ? [Number(from), Number(to)] : [from.charCodeAt(0), to.charCodeAt(0)]
  if (from === "" || Math.abs(last - first) >= mostAlternatives) return undefined
  const step = Math.sign(last - first)
  return Array.from({ length: Math.abs(last - first) + 1 }, (_, index) => {
    const value = first + index * step
    return isNumeric ? `${value}` : String.fromCharCode(value)
  })
}

/** The parts between the commas of a brace, and where it ends. */
const partsOf = (glob: string, start: number) => {
  const parts: Array<string> = []
  let [depth, from] = [0, start + 1]
  for (let index = from; index < glob.length; index++) {
    const character = glob[index]
    if (character === "\\") index++
    else if (character === "{") depth++
    else if (depth === 0 && (character === "," || character === "}")) {
      parts.push(glob.slice(from, index))
      from = index + 1
      if (character === "}") return { parts, end: from }
    } else if (character === "}") depth--
  }
  return undefined
}

const openingBrace = (glob: string, from: number) => {
  for (let index = from; index < glob.length; index++) {
    if (glob[index] === "\\") index++
    else if (glob[index] === "{") return index
  }
  return -1
}

/** What a text with braces stands for. Those that would make too many are taken as they stand. */
export const alternativesOf = (glob: string): ReadonlyArray<string> => {
  const finished: Array<string> = []
  const waiting: Array<readonly [glob: string, from: number]> = [[glob, 0]]
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const [text, from] = next
    const start = openingBrace(text, from)
    const brace = start < 0 ? undefined : partsOf(text, start)
    if (!brace) {
      finished.push(text)
    } else {
      const [only = ""] = brace.parts
      const parts = brace.parts.length > 1 ? brace.parts : range(only)
      if (parts)
        for (const part of parts.toReversed())
          waiting.push([text.slice(0, start) + part + text.slice(brace.end), start])
      else waiting.push([text, start + 1])
    }
    if (finished.length + waiting.length > mostAlternatives) return [glob.replace(/[{}]/g, "\\$&")]
  }
  return finished
}

const character = (wanted: string): Token => ({ has: (given) => given === wanted, isDot: wanted === "." })

/** `[!a-c_]` up to its end, which may not follow at once: `[]]` is a bracket. */
const characterClass = /\[([!^]?)(\]?(?:\[:\w+:\]|\\.|[^\]\\])*)\]/suy
const namedClasses: Readonly<Record<string, string>> = {
  ...{ alpha: "\\p{L}", digit: "0-9", alnum: "\\p{L}0-9", upper: "\\p{Lu}", lower: "\\p{Ll}" },
  ...{ space: "\\s", punct: "\\p{P}\\p{S}", xdigit: "0-9A-Fa-f", word: "\\w" },
}

const classOf = (negation: string, content: string): Token | undefined => {
  const members = content.replace(/\[:(\w+):\]|\\?([^])/gu, (_, name?: string, single = "") =>
    name === undefined
      ? single === "-"
        ? single
        : `\\u{${single.codePointAt(0).toString(16)}}`
      : (namedClasses[name] ?? ""),
  )
  try {
    const pattern = new RegExp(`^[${negation && "^"}${members}]$`, "u")
    return { has: (given) => pattern.test(given) }
  } catch {
    return undefined
  }
}

const tokensOf = (name: string, hasClasses: boolean): ReadonlyArray<Token> => {
  const tokens: Array<Token> = []
  for (let index = 0; index < name.length;) {
    characterClass.lastIndex = index
    const found = hasClasses ? characterClass.exec(name) : null
    const token = found && classOf(found[1]!, found[2]!)
    if (found && token) {
      tokens.push(token)
      index += found[0].length
      continue
    }
    if (name[index] === "\\" && index + 1 < name.length) index++
    const single = String.fromCodePoint(name.codePointAt(index)!)
    const isWildcard = (single === "*" || single === "?") && name[index - 1] !== "\\"
    if (!isWildcard) tokens.push(character(single))
    else if (single === "?" || tokens.at(-1) !== "*") tokens.push(single)
    index += single.length
  }
  return tokens
}

const nameOf = (name: string): Name => {
  if (name === "**") return "**"
  return name.includes("[") ? [tokensOf(name, true), tokensOf(name, false)] : [tokensOf(name, false)]
}

const matchesName = (name: ReadonlyArray<string>, tokens: ReadonlyArray<Token>, dot: boolean): boolean => {
  const [first] = tokens
  if (name[0] === "." && !dot && (typeof first === "string" || !first?.isDot)) return false
  return matchesRow(name, tokens, {
    star: "*",
    fits: (character, token) => typeof token === "string" || token.has(character),
  })
}

const matchesPath = (path: ReadonlyArray<ReadonlyArray<string>>, names: ReadonlyArray<Name>, dot: boolean): boolean =>
  matchesRow(path, names, {
    star: "**",
    fits: (name, wanted) => wanted !== "**" && wanted.some((tokens) => matchesName(name, tokens, dot)),
    isCovered: (name) => dot || name[0] !== ".",
  })

/** Paths have forward slashes, on Windows also others. `folder/**` matches the folder too. */
export const globMatcher = (glob: string, { dot = false }: Options = {}): ((path: string) => boolean) => {
  const alternatives = alternativesOf(lookOf(glob)).map((text) =>
    text
      .replace(/^(?:\.\/)+/, "")
      .split("/")
      .map(nameOf),
  )
  return (path) => {
    const written = process.platform === "win32" ? path.replaceAll("\\", "/") : path
    const names = lookOf(written)
      .replace(/^(?:\.\/)+/, "")
      .split("/")
      .map((name) => Array.from(name))
    return alternatives.some((wanted) => matchesPath(names, wanted, dot))
  }
}
