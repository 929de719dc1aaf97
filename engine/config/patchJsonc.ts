import { Predicate } from "effect"
import { createScanner, type Node, parseTree } from "jsonc-parser"

interface Span {
  readonly offset: number
  readonly length: number
}

const endOf = ({ offset, length }: Span) => offset + length

/** The comma that follows, comments aside. */
const commaAfter = (text: string, offset: number): Span | undefined => {
  const scanner = createScanner(text, true)
  scanner.setPosition(offset)
  scanner.scan()
  const next = scanner.getTokenOffset()
  return text[next] === "," ? { offset: next, length: 1 } : undefined
}

const indent = (depth: number) => "  ".repeat(depth)

const render = (value: unknown, depth: number) => JSON.stringify(value, null, 2).replaceAll("\n", `\n${indent(depth)}`)

const member = (key: string, value: unknown, depth: number) => `${JSON.stringify(key)}: ${render(value, depth)}`

const nest = (path: ReadonlyArray<string>, value: unknown) =>
  path.reduceRight<unknown>((inner, key) => ({ [key]: inner }), value)

const cut = (text: string, { offset, length }: Span) => text.slice(0, offset) + text.slice(offset + length)

/** Closes the gap that a property leaves, with its line when nothing else stands there. */
const closeGap = (text: string, offset: number) => {
  const closed = text.slice(0, offset) + text.slice(offset).replace(/^[ \t]+/, "")
  const start = closed.slice(0, offset).lastIndexOf("\n") + 1
  return closed.slice(0, start) + closed.slice(start).replace(/^[ \t]*\r?\n/, "")
}

const remove = (text: string, object: Node, property: Node) => {
  const previous = object.children?.[object.children.indexOf(property) - 1]
  const following = commaAfter(text, endOf(property))
  if (following) return closeGap(cut(cut(text, following), property), property.offset)
  const before = previous && commaAfter(text, endOf(previous))
  const rest = closeGap(cut(text, property), property.offset)
  return before ? cut(rest, before) : rest
}

const restOfLine = /^[ \t]*(?:\/\/.*|\/\*.*?\*\/[ \t]*)?(?=\r?\n)/

/** A comment behind the last property stays with it. */
const append = (text: string, last: Node, entry: string, depth: number) => {
  const comma = commaAfter(text, endOf(last))
  const end = endOf(comma ?? last)
  const comment = restOfLine.exec(text.slice(end))?.[0]
  const gap = comment === undefined ? " " : `${comment}\n${indent(depth)}`
  return `${text.slice(0, end)}${comma ? "" : ","}${gap}${entry}${comma ? "," : ""}${text.slice(end + (comment?.length ?? 0))}`
}

const insert = (text: string, object: Node, entry: string, depth: number) => {
  const last = object.children?.at(-1)
  if (last) return append(text, last, entry, depth)
  const closing = endOf(object) - 1
  return `${text.slice(0, closing).trimEnd()}\n${indent(depth)}${entry}\n${indent(depth - 1)}${text.slice(closing)}`
}

const editNode = (text: string, node: Node, path: ReadonlyArray<string>, value: unknown, depth: number): string => {
  const [key, ...rest] = path
  if (node.type !== "object" && value === undefined) return text
  if (key === undefined || node.type !== "object")
    return text.slice(0, node.offset) + render(nest(path, value), depth) + text.slice(endOf(node))
  const property = node.children?.findLast(({ children }) => children?.[0]?.value === key)
  const current = property?.children?.[1]
  if (property && current)
    return rest.length === 0 && value === undefined
      ? remove(text, node, property)
      : editNode(text, current, rest, value, depth + 1)
  return value === undefined ? text : insert(text, node, member(key, nest(rest, value), depth + 1), depth + 1)
}

/**
 * Sets one property of a JSON text with comments, or removes it when the value is `undefined`. Everything else stays as
 * it is, comments and layout included.
 */
const editJsonc = (text: string, path: ReadonlyArray<string>, value: unknown): string => {
  const root = parseTree(text, [], { allowTrailingComma: true })
  if (root) return editNode(text, root, path, value, 0)
  return value === undefined
    ? text
    : `${text}${text && !text.endsWith("\n") ? "\n" : ""}${render(nest(path, value), 0)}`
}

/** Lays a patch over a JSON text leaf by leaf. An `undefined` in the patch removes the key, `{}` changes nothing. */
export const patchJsonc = (text: string, patch: unknown, path: ReadonlyArray<string> = []): string =>
  Predicate.isObject(patch)
    ? Object.entries(patch).reduce((patched, [key, value]) => patchJsonc(patched, value, [...path, key]), text)
    : editJsonc(text, path, patch)
