import type { Element } from "@xmldom/xmldom"

export type Declarations = ReadonlyMap<string, string>

/** The declarations of a style text, by their names. Later ones win. */
export const declarationsIn = (text: string): Declarations => {
  const declarations = new Map<string, string>()
  for (const declaration of statementsIn(text)) {
    const colon = declaration.indexOf(":")
    const name = declaration.slice(0, colon).trim().toLowerCase()
    const value = declaration
      .slice(colon + 1)
      .replace(/!\s*important\s*$/i, "")
      .trim()
    if (colon <= 0 || !name || !value) continue
    const longhands = name === "font" ? fontLonghands(value) : undefined
    for (const [each, own] of longhands ?? [[name, value] as const]) declarations.set(each, own)
  }
  return declarations
}

const fontWords: Readonly<Record<string, RegExp>> = {
  "font-weight": /^(?:bold|bolder|lighter|[1-9]00)$/i,
  "font-style": /^(?:italic|oblique)$/i,
  "font-variant": /^small-caps$/i,
}

/** `italic 700 24px/1.4 "Source Sans", serif`, property by property. */
const fontLonghands = (value: string): readonly (readonly [name: string, value: string])[] | undefined => {
  const words = value.split(/\s+/)
  const place = words.findIndex((word) => /^[\d.]+[a-z%]+(?:\/|$)/i.test(word))
  const family = words.slice(place + 1).join(" ")
  if (place < 0 || family === "" || family.startsWith("/")) return undefined
  const looks = Object.entries(fontWords).map(([name, pattern]) => {
    return [name, words.slice(0, place).find((word) => pattern.test(word)) ?? "normal"] as const
  })
  return [...looks, ["font-size", words[place]!.replace(/\/.*/, "")], ["font-family", family]]
}

export const styleText = (declarations: Iterable<readonly [name: string, value: string]>): string =>
  Array.from(declarations, ([name, value]) => `${name}: ${value}`).join("; ")

interface SimpleSelector {
  readonly tag?: string
  readonly id?: string
  readonly classes: readonly string[]
}

export interface StyleRule {
  /** As it stands in the sheet. */
  readonly written: string
  readonly selectors: readonly SimpleSelector[]
  readonly declarations: Declarations
}

/** What a sheet says, in its order. A text is a statement that looks at more than one element or at none, or insists. */
export type StyleStatement = StyleRule | string

/** Reads the rules that concern single elements, which is what pages use. */
export const readStyleSheet = (text: string): readonly StyleStatement[] =>
  statementsIn(withoutComments(text)).map((statement) => {
    const [, written = "", block] = /^([^{]*)\{([^]*)\}$/.exec(statement) ?? []
    const selectors = written.split(",").map((each) => selectorIn(each.trim()))
    const isPlain = block !== undefined && !/\{|!\s*important/i.test(block)
    const isReadable = isPlain && selectors.every((each) => each !== undefined)
    return isReadable ? { written: written.trim(), selectors, declarations: declarationsIn(block) } : statement
  })

/** One that is never closed reaches to the end. */
const withoutComments = (text: string) => text.replaceAll(/\/\*[^]*?(?:\*\/|$)/g, "")

/** Each ends with its block or before a semicolon, unless that stands in quotes or brackets. */
const statementsIn = (text: string): readonly string[] => {
  const ends: number[] = []
  let depth = 0
  let quote = ""
  for (let index = 0; index < text.length; index++) {
    const character = text[index]!
    if (character === "\\") index++
    else if (quote) quote = character === quote ? "" : quote
    else if (character === '"' || character === "'") quote = character
    else if (character === "{" || character === "(") depth++
    else if (character === "}" || character === ")") depth = Math.max(0, depth - 1)
    if (quote === "" && depth === 0 && (character === ";" || character === "}")) ends.push(index + 1)
  }
  return [...ends, text.length]
    .map((end, index) => text.slice(ends[index - 1] ?? 0, end).trim())
    .map((statement) => (statement.startsWith("@") ? statement : statement.replace(/;$/, "").trimEnd()))
    .filter((statement) => statement !== "")
}

const selectorIn = (text: string): SimpleSelector | undefined => {
  const parts = /^([a-z][\w-]*|\*)?((?:[.#][\w-]+)*)$/i.exec(text)
  if (!parts || text === "") return undefined
  const [, tag, marks = ""] = parts
  const named = marks.match(/[.#][\w-]+/g) ?? []
  const id = named.find((mark) => mark.startsWith("#"))?.slice(1)
  const classes = named.filter((mark) => mark.startsWith(".")).map((mark) => mark.slice(1))
  return { ...(tag && tag !== "*" && { tag }), ...(id !== undefined && { id }), classes }
}

/** Ids count more than classes, classes more than tags. */
const weightOf = ({ id, classes, tag }: SimpleSelector) => (id ? 10_000 : 0) + classes.length * 100 + (tag ? 1 : 0)

const applies = ({ tag, id, classes }: SimpleSelector, element: Element, own: readonly string[]): boolean =>
  (tag === undefined || tag === element.localName) &&
  (id === undefined || id === element.getAttribute("id")) &&
  classes.every((name) => own.includes(name))

/** What the rules say about an element. The nearest rule wins, and of equals the last. */
export const declarationsFor = (element: Element, rules: readonly StyleRule[]): Declarations => {
  const own = (element.getAttribute("class") ?? "").split(/\s+/)
  const matching = rules.flatMap(({ selectors, declarations }) => {
    const weights = selectors.filter((selector) => applies(selector, element, own)).map(weightOf)
    return weights.length > 0 ? [{ weight: Math.max(...weights), declarations }] : []
  })
  const ordered = matching.toSorted((one, other) => one.weight - other.weight)
  return new Map(ordered.flatMap(({ declarations }) => [...declarations]))
}
