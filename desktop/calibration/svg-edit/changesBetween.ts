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

/** What takes the place of some of the words. */
export interface Change {
  readonly start: number
  readonly end: number
  readonly inserted: string
}

const signs = new Intl.Segmenter()

/** As people see them: an emoji has several characters, and its parts in two runs would be none. */
const signsOf = (text: string) => Array.from(signs.segment(text), ({ segment }) => segment)

/** Only what differs, though words on both sides of it may have changed. */
const smallest = ({ start, inserted }: Change, before: string): Change => {
  const [known, wanted] = [signsOf(before), signsOf(inserted)]
  const most = Math.min(known.length, wanted.length)
  const same = sharedStart(known, wanted, most)
  const end = known.length - sharedEnd(known, wanted, most - same)
  const [above, below] = [known.slice(0, same).join(""), known.slice(end).join("")]
  return {
    start: start + above.length,
    end: start + before.length - below.length,
    inserted: inserted.slice(above.length, inserted.length - below.length),
  }
}

const words = new Intl.Segmenter(undefined, { granularity: "word" })

/** Blanks and commas stay only beside words that do. */
const wordsOf = (text: string) => Array.from(words.segment(text)).filter(({ segment }) => /[^\s\p{P}]/u.test(segment))

/** The search takes time and room that grow with both texts. Longer ones are one change from their first to their last. */
const mostCompared = 1_000_000

/** In letters. A number that changes is still that number. */
const likeness = (one: string, other: string) => {
  if (one === other) return one.length
  return /^\d/.test(one) && /^\d/.test(other) ? 1 : 0
}

/** The words that stay, as they were and as they are: as much of both texts as can be without a change of order. */
const keptWords = (before: string, after: string) => {
  const [known, wanted] = [wordsOf(before), wordsOf(after)]
  const width = wanted.length + 1
  if (known.length * width > mostCompared) return []
  // For each pair of places how much can stay from there on.
  const most = new Uint32Array((known.length + 1) * width)
  const withBoth = (one: number, other: number) => {
    const alike = likeness(known[one]!.segment, wanted[other]!.segment)
    return alike && alike + most[(one + 1) * width + other + 1]!
  }
  for (let one = known.length - 1; one >= 0; one--) {
    for (let other = wanted.length - 1; other >= 0; other--) {
      const here = one * width + other
      most[here] = Math.max(withBoth(one, other), most[here + width]!, most[here + 1]!)
    }
  }
  const kept = []
  for (let [one, other] = [0, 0]; most[one * width + other]! > 0;) {
    const here = one * width + other
    if (most[here] === withBoth(one, other)) kept.push([known[one++]!, wanted[other++]!] as const)
    else if (most[here] === most[here + width]) one++
    else other++
  }
  return kept
}

/** How one text becomes another, from its beginning to its end. Words that stay are in no change. */
export const changesBetween = (before: string, after: string): readonly Change[] => {
  const ends = keptWords(before, after).flatMap((words) => [
    words.map(({ index }) => index),
    words.map(({ index, segment }) => index + segment.length),
  ])
  let [start, reached] = [0, 0]
  return [...ends, [before.length, after.length]].flatMap(([end, place]) => {
    const part = { start, end: end!, inserted: after.slice(reached, place) }
    const change = smallest(part, before.slice(start, end))
    start = end!
    reached = place!
    return change.start < change.end || change.inserted !== "" ? [change] : []
  })
}
