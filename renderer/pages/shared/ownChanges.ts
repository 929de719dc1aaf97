import { isSame } from "./isSame.ts"

type Fields = Readonly<Record<string, unknown>>

const isObject = (value: unknown): value is Fields => typeof value === "object" && value !== null

/** A plan that was sent from here comes back with its fields in another order, and without blanks around its words. */
const said = (value: unknown): string =>
  JSON.stringify(value, (_name, part: unknown) => {
    if (typeof part === "string") return part.trim()
    return isObject(part) && !Array.isArray(part) ? Object.fromEntries(Object.entries(part).toSorted()) : part
  })

/** By these an item of a list is known, also where it was moved. */
const names = ["id", "sourceSlide", "slotId", "tableId", "chartId", "row", "col"]

const nameOf = (item: unknown) => said(isObject(item) ? names.map((name) => item[name]) : [item])

/**
 * The items of a list both by their places and by their names: another slide may have come to a place, and say the same.
 * Those that share a name can't be told apart, and count as one.
 */
const fieldsOf = (value: Fields): Fields => {
  if (!Array.isArray(value)) return value
  const items = [...Map.groupBy(value, nameOf)].map(([name, same]) => [name, same.length > 1 ? said(same) : same[0]])
  return { ...value, ...Object.fromEntries(items) }
}

/** Whether something that was changed here isn't in the plan that is stored now. */
export const isMissing = (before: unknown, own: unknown, stored: unknown): boolean => {
  if (isSame(own, before)) return false
  if (!isObject(before) || !isObject(own) || !isObject(stored)) return said(own) !== said(stored)
  const [known, mine, now] = [fieldsOf(before), fieldsOf(own), fieldsOf(stored)]
  return Object.keys({ ...known, ...mine }).some((key) => isMissing(known[key], mine[key], now[key]))
}

/**
 * The stored slides, with those from here that nobody has changed elsewhere. Slides can only be told apart as long as all
 * three plans have the same ones in the same order, each of them once.
 */
export const withOwnSlides = <Slide>(
  before: readonly Slide[],
  own: readonly Slide[],
  stored: readonly Slide[],
  idOf: (slide: Slide) => unknown,
): readonly Slide[] => {
  const ids = before.map(idOf)
  const isSameDeck = [own, stored].every((slides) => isSame(slides.map(idOf), ids)) && new Set(ids).size === ids.length
  if (!isSameDeck) return stored
  return stored.map((slide, index) => {
    const [earlier, mine] = [before[index]!, own[index]!]
    return isSame(slide, earlier) && isMissing(earlier, mine, slide) ? mine : slide
  })
}
