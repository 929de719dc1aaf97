/** Finds the paths that somebody means who types a few letters of them. */

interface Candidate {
  readonly path: string
  readonly score: number
}

const isLetter = (character: string | undefined) => character !== undefined && /[\p{L}\p{N}]/u.test(character)

/** Where the letters stand together, or else the tightest place that ends where they are first complete. */
const placeOf = (letters: string, text: string, from: number) => {
  const together = text.indexOf(letters, from)
  if (together >= 0) return { start: together, length: letters.length }
  let end = from - 1
  for (const letter of letters) {
    end = text.indexOf(letter, end + 1)
    if (end < 0) return undefined
  }
  let start = end + 1
  for (const letter of [...letters].toReversed()) start = text.lastIndexOf(letter, start - 1)
  return { start, length: end + 1 - start }
}

/** Counts most in the last name of the path, at the beginning of a word, and with nothing in between. */
const scoreOf = (letters: string, text: string, name: number) => {
  const inName = placeOf(letters, text, name)
  const place = inName ?? placeOf(letters, text, 0)
  if (!place) return undefined
  const { start, length } = place
  const beginsWord = !isLetter(text[start - 1])
  const isWhole = beginsWord && !isLetter(text[start + length])
  return letters.length / length + (inName ? 1 : 0) + (beginsWord ? 0.5 : 0) + (isWhole ? 0.25 : 0)
}

const score = (words: ReadonlyArray<string>, path: string) => {
  const text = path.toLowerCase()
  const name = Math.max(text.lastIndexOf("/", text.length - 2), text.lastIndexOf("\\", text.length - 2)) + 1
  let total = 0
  for (const word of words) {
    const found = scoreOf(word, text, name)
    if (found === undefined) return undefined
    total += found
  }
  return total
}

const isBetter = (one: Candidate, other: Candidate) =>
  one.score === other.score ? one.path.length < other.path.length : one.score > other.score

/** The best first, of equal ones the shortest. Each word of the query has to occur; without any, all paths are equal. */
export const rankPaths = (query: string, paths: Iterable<string>, limit: number): ReadonlyArray<string> => {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  const best: Array<Candidate> = []
  for (const path of paths) {
    const total = score(words, path)
    if (total === undefined) continue
    const candidate = { path, score: total }
    const last = best.at(-1)
    if (best.length === limit && last && !isBetter(candidate, last)) continue
    let place = best.length
    while (place > 0 && isBetter(candidate, best[place - 1]!)) place--
    best.splice(place, 0, candidate)
    if (best.length > limit) best.pop()
  }
  return best.map(({ path }) => path)
}
