/**
 * Splits what ripgrep prints into its lines. One that is too long to keep, as a page with photographs in it makes them, is
 * cut while it comes: it still tells the file, the number and the beginning of the line that matched.
 */
import { Stream } from "effect"

/** Longer ones are cut. */
const MAX_RECORD_BYTES = 2 ** 20

const shownLength = 4000

interface LongRecord {
  readonly head: string
  /** Where the match lies, which comes after its text. */
  readonly place: string | undefined
  /** The last characters, since the place may come in two pieces. */
  readonly recent: string
}

type Rest = string | LongRecord

const placePattern = /"line_number":\d+,"absolute_offset":\d+(?=,)/
const longestPlace = 100
/** Quotes within a text have a backslash. */
const beginning = /^(\{"type":"match","data":\{"path":\{"\w+":"(?:[^"\\]|\\.)*"\},"lines":\{)"(text|bytes)":"/

const goOn = ({ head, place, recent }: LongRecord, text: string): LongRecord => {
  const all = recent + text
  return { head, place: place ?? placePattern.exec(all)?.[0], recent: all.slice(-longestPlace) }
}

const begin = (text: string): LongRecord =>
  goOn({ head: text.slice(0, 16 * shownLength), place: undefined, recent: "" }, text)

const shorten = ({ head, place }: LongRecord): ReadonlyArray<string> => {
  const [start, lead, kind] = beginning.exec(head) ?? []
  if (start === undefined || place === undefined) return []
  const content = head.slice(start.length, start.length + shownLength)
  // No character may be cut in two.
  const whole = kind === "bytes" ? content : (/^(?:[^\\]|\\u[\da-f]{4}|\\[^u])*/i.exec(content)?.[0] ?? "")
  return [`${lead}"${kind}":"${whole}"},${place},"submatches":[]}}`]
}

const endOf = (rest: Rest, text: string): ReadonlyArray<string> =>
  typeof rest === "string" ? [rest + text] : shorten(goOn(rest, text))

export const splitRecords = Stream.mapAccum(
  (): Rest => "",
  (rest: Rest, text: string): readonly [Rest, ReadonlyArray<string>] => {
    const [first = "", ...lines] = text.split(/\r?\n/)
    const last = lines.pop()
    if (last !== undefined) return [last, [...endOf(rest, first), ...lines]]
    if (typeof rest !== "string") return [goOn(rest, first), []]
    const longer = rest + first
    return [longer.length > MAX_RECORD_BYTES ? begin(longer) : longer, []]
  },
  { onHalt: (rest) => endOf(rest, "") },
)
