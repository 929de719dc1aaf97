/*
 * Moves CSS from style elements and style attributes into plain SVG attributes. The sheets are
 * parsed first, and the statements that could not be read decide which properties must stay in
 * CSS. Then the sheets are cut down to what stays, and each element gets its matching declarations
 * merged with its own style. Elements are changed in place.
 */
import type { Element } from "@xmldom/xmldom"
import {
  type Declarations,
  declarationsFor,
  declarationsIn,
  readStyleSheet,
  type StyleRule,
  type StyleStatement,
  styleText,
} from "./styleRules.ts"

/** Properties that exist as attributes too. */
const presentation = new Set(
  `alignment-baseline baseline-shift clip-path clip-rule color cursor direction display dominant-baseline fill fill-opacity
  fill-rule filter flood-color flood-opacity font-family font-size font-stretch font-style font-variant font-weight
  letter-spacing lighting-color marker-end marker-mid marker-start mask opacity overflow paint-order stop-color
  stop-opacity stroke stroke-dasharray stroke-dashoffset stroke-linecap stroke-linejoin stroke-miterlimit stroke-opacity
  stroke-width text-anchor text-decoration visibility word-spacing writing-mode`.split(/\s+/),
)

/** Writes as attributes what the page's sheets and styles say. What can't be written so stays where it is, and still wins. */
export const inlineStyles = (elements: readonly Element[]): void => {
  const sheets = elements
    .filter(({ localName }) => localName === "style")
    .map((sheet) => ({ sheet, statements: readStyleSheet(sheet.textContent ?? "") }))
  const statements = sheets.flatMap((each) => each.statements)
  const kept = keptProperties(statements)
  // Kept properties are taken out here because they stay in the sheet; written into an element's
  // style too, they would outrank a selector that was not understood.
  const rules = statements.filter(isRule).map((rule) => ({ ...rule, declarations: without(rule.declarations, kept) }))
  for (const { sheet, statements: own } of sheets) writeSheet(sheet, own, kept)
  for (const element of elements) inlineStyle(element, declarationsFor(element, rules), kept)
  // A statement left in a sheet may still select by class, so the classes go when none is left but
  // font faces.
  if (statements.some(isUnreadable)) return
  for (const element of elements) element.removeAttribute("class")
}

const isRule = (statement: StyleStatement): statement is StyleRule => typeof statement !== "string"

/** A statement that may concern any element. Fonts concern none. */
const isUnreadable = (statement: StyleStatement): statement is string =>
  typeof statement === "string" && !/^@font-face\b/i.test(statement)

const shorthands: Readonly<Record<string, RegExp>> = { font: /^font-/, marker: /^marker-/ }

/** Those that an unreadable statement sets. Over an attribute it would win, also where a nearer rule said otherwise. */
const keptProperties = (statements: readonly StyleStatement[]): ReadonlySet<string> => {
  // A text such as g > text { Fill: red } yields fill. A selector like a:hover yields a as well,
  // which drops out below because it is no presentation property.
  const named = new Set(
    statements
      .filter(isUnreadable)
      .flatMap((text) => Array.from(text.toLowerCase().matchAll(/(?<![a-z-])[a-z-]+(?=\s*:)/g), ([name]) => name)),
  )
  // An unread font: 12px Arial also sets font-weight and its like, so those are kept with it.
  const longhands = Object.entries(shorthands).filter(([shorthand]) => named.has(shorthand))
  return new Set(
    [...presentation].filter((name) => named.has(name) || longhands.some(([, pattern]) => pattern.test(name))),
  )
}

const without = (declarations: Declarations, names: ReadonlySet<string>): Declarations =>
  new Map([...declarations].filter(([name]) => !names.has(name)))

/** What stays of a statement once its elements have the rest. */
const rest = (statement: StyleStatement, kept: ReadonlySet<string>): string => {
  if (!isRule(statement)) return statement
  const declarations = [...statement.declarations].filter(([name]) => kept.has(name))
  // The empty text lets writeSheet drop the rule, and the sheet with it when nothing else remains.
  return declarations.length > 0 ? `${statement.written} { ${styleText(declarations)} }` : ""
}

const writeSheet = (sheet: Element, statements: readonly StyleStatement[], kept: ReadonlySet<string>) => {
  const text = statements
    .map((statement) => rest(statement, kept))
    .filter(Boolean)
    .join(" ")
  if (text === "") sheet.parentNode?.removeChild(sheet)
  else sheet.textContent = text
}

const inlineStyle = (element: Element, fromSheets: Declarations, kept: ReadonlySet<string>) => {
  const own = declarationsIn(element.getAttribute("style") ?? "")
  const staying: [string, string][] = []
  // Later entries win in a Map: with fill red from a sheet and blue from the element's own style,
  // blue is written.
  for (const [name, value] of new Map([...fromSheets, ...own])) {
    // An attribute already there is overwritten, since CSS outranks presentation attributes.
    if (presentation.has(name) && !kept.has(name)) element.setAttribute(name, value)
    else staying.push([name, value])
  }
  if (staying.length > 0) element.setAttribute("style", styleText(staying))
  else element.removeAttribute("style")
}
