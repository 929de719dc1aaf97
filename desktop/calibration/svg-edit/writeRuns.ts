import type { Text } from "@xmldom/xmldom"
import { shownTexts } from "./textLines.ts"

export const sharedStart = <Item>(one: ArrayLike<Item>, other: ArrayLike<Item>, most: number): number => {
  let length = 0
  while (length < most && one[length] === other[length]) length++
  return length
}

export const sharedEnd = <Item>(one: ArrayLike<Item>, other: ArrayLike<Item>, most: number): number => {
  let length = 0
  while (length < most && one[one.length - 1 - length] === other[other.length - 1 - length]) length++
  return length
}

const segmenter = new Intl.Segmenter()

/** As people see them: an emoji has several characters, and its parts in two runs would be none. */
const signsOf = (text: string) => Array.from(segmenter.segment(text), ({ segment }) => segment)

/** Replaces only what differs, so that a bold number stays bold when the words beside it change. */
export const writeRuns = (nodes: readonly Text[], value: string) => {
  const shown = shownTexts(nodes)
  const before = shown.join("")
  if (before === value) return
  const [known, wanted] = [signsOf(before), signsOf(value)]
  const most = Math.min(known.length, wanted.length)
  const same = sharedStart(known, wanted, most)
  const start = known.slice(0, same).join("").length
  const end = known.slice(known.length - sharedEnd(known, wanted, most - same)).join("").length
  const inserted = value.slice(start, value.length - end)
  const last = before.length - end
  const ends = shown.map((_, index) => shown.slice(0, index + 1).join("").length)
  // Words typed between two runs continue the first; words that take the place of others get their look.
  const target = ends.findIndex((reach) => (last > start ? reach > start : reach >= start))
  for (const [index, node] of nodes.entries()) {
    const from = ends[index]! - shown[index]!.length
    const left = shown[index]!.slice(0, Math.max(0, start - from))
    const right = shown[index]!.slice(Math.max(0, last - from))
    const text = left + (index === target ? inserted : "") + right
    if (text !== shown[index]) node.data = text
  }
}
