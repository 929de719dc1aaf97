import { isSame } from "./isSame.ts"

type Fields = Readonly<Record<string, unknown>>

const isObject = (value: unknown): value is Fields => typeof value === "object" && value !== null

const trimmed = (value: unknown) => (typeof value === "string" ? value.trim() : value)

/**
 * Whether something that was changed here isn't in the plan that is stored now. A plan that was sent from here comes back
 * with its fields in another order, and without blanks around its words.
 */
export const isMissing = (before: unknown, own: unknown, stored: unknown): boolean => {
  if (!isObject(own) || !isObject(stored)) return !isSame(own, before) && !isSame(trimmed(own), trimmed(stored))
  const known = isObject(before) ? before : {}
  return Object.keys({ ...known, ...own }).some((key) => isMissing(known[key], own[key], stored[key]))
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
