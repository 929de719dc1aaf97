import type { Element } from "@xmldom/xmldom"

/** The declarations of a style text, by their names. Later ones win. */
export const declarationsIn = (text: string): ReadonlyMap<string, string> => {
  const declarations = new Map<string, string>()
  for (const declaration of text.split(";")) {
    const colon = declaration.indexOf(":")
    const name = declaration.slice(0, colon).trim().toLowerCase()
    const value = declaration
      .slice(colon + 1)
      .replace(/!important\s*$/i, "")
      .trim()
    if (colon > 0 && name && value) declarations.set(name, value)
  }
  return declarations
}

interface SimpleSelector {
  readonly tag?: string
  readonly id?: string
  readonly classes: readonly string[]
}

export interface StyleRule {
  readonly selector: SimpleSelector
  /** Ids count more than classes, classes more than tags. */
  readonly weight: number
  readonly declarations: ReadonlyMap<string, string>
}

export interface StyleSheet {
  readonly rules: readonly StyleRule[]
  /** Whether all of it could be read. Selectors that look at more than one element can't. */
  readonly complete: boolean
}

/** Reads the rules that concern single elements, which is what pages use. */
export const readStyleSheet = (text: string): StyleSheet => {
  const rules: StyleRule[] = []
  let complete = true
  for (const block of withoutComments(text).split("}")) {
    const brace = block.indexOf("{")
    if (brace < 0) {
      complete &&= block.trim() === ""
      continue
    }
    const declarations = declarationsIn(block.slice(brace + 1))
    for (const written of block.slice(0, brace).split(",")) {
      const selector = selectorIn(written.trim())
      if (selector) rules.push({ selector, weight: weightOf(selector), declarations })
      else complete = false
    }
  }
  return { rules: rules.toSorted((one, other) => one.weight - other.weight), complete }
}

/** One that is never closed reaches to the end. */
const withoutComments = (text: string) => text.replaceAll(/\/\*[^]*?(?:\*\/|$)/g, "")

const selectorIn = (text: string): SimpleSelector | undefined => {
  const parts = /^([a-z][\w-]*|\*)?((?:[.#][\w-]+)*)$/i.exec(text)
  if (!parts || text === "") return undefined
  const [, tag, marks = ""] = parts
  const named = marks.match(/[.#][\w-]+/g) ?? []
  const id = named.find((mark) => mark.startsWith("#"))?.slice(1)
  const classes = named.filter((mark) => mark.startsWith(".")).map((mark) => mark.slice(1))
  return { ...(tag && tag !== "*" && { tag }), ...(id !== undefined && { id }), classes }
}

const weightOf = ({ id, classes, tag }: SimpleSelector) => (id ? 10_000 : 0) + classes.length * 100 + (tag ? 1 : 0)

export const applies = ({ selector: { tag, id, classes } }: StyleRule, element: Element): boolean => {
  const own = (element.getAttribute("class") ?? "").split(/\s+/)
  return (
    (tag === undefined || tag === element.localName) &&
    (id === undefined || id === element.getAttribute("id")) &&
    classes.every((name) => own.includes(name))
  )
}
