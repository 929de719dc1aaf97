/*
 * Turns one line of ripgrep's JSON into a `Match`. The line is parsed and its `type` looked at
 * first, and just a match is held against the full schema, so other records pass unchecked. Broken
 * JSON and a malformed match both throw a `RipgrepError`, which a caller has to catch.
 */
import { Option, Schema } from "effect"
import { NonNegativeInt, PositiveInt } from "../../foundation/wholeNumbers.ts"
import type { Match } from "../FileSystemMatch.ts"
import { entryOf } from "./entryOf.ts"
import { RipgrepError } from "./RipgrepError.ts"

const MAX_SUBMATCHES = 100
const MAX_LINE_LENGTH = 2000

/** What isn't UTF-8 comes as bytes. */
const Text = Schema.Union([Schema.Struct({ text: Schema.String }), Schema.Struct({ bytes: Schema.String })])

const textOf = (written: typeof Text.Type) =>
  "text" in written ? written.text : Buffer.from(written.bytes, "base64").toString("utf8")

const RawMatch = Schema.Struct({
  type: Schema.Literal("match"),
  data: Schema.Struct({
    path: Text,
    lines: Text,
    line_number: PositiveInt,
    absolute_offset: NonNegativeInt,
    submatches: Schema.Array(
      Schema.Struct({
        match: Text,
        start: NonNegativeInt,
        end: NonNegativeInt,
      }),
    ),
  }),
})

const decode = Schema.decodeUnknownOption(RawMatch)

const parseJson = (line: string): unknown => {
  try {
    return JSON.parse(line)
  } catch (cause) {
    throw new RipgrepError({ message: "Invalid ripgrep JSON output", cause })
  }
}

/**
 * A text of 2001 UTF-16 units becomes its first 2000 and three dots. The submatches aren't moved
 * or dropped for that, so their places still count in the whole line and may lie beyond the cut.
 */
const shorten = (text: string) => (text.length > MAX_LINE_LENGTH ? `${text.slice(0, MAX_LINE_LENGTH)}...` : text)

/** A line of ripgrep's JSON. Only matches count, not where files begin and end. */
export const parseMatch = (line: string): Match | undefined => {
  const record = parseJson(line)
  // JSON may also be a bare `null`, on which reading `type` would throw, hence the `?.`.
  if ((record as { readonly type?: unknown } | null)?.type !== "match") return undefined
  const match = Option.getOrThrowWith(
    decode(record),
    () => new RipgrepError({ message: "Invalid ripgrep match output" }),
  )
  const { path, lines, line_number, absolute_offset, submatches } = match.data
  return {
    entry: entryOf(textOf(path)),
    line: line_number,
    offset: absolute_offset,
    text: shorten(textOf(lines)),
    submatches: submatches
      .slice(0, MAX_SUBMATCHES)
      .map(({ match, start, end }) => ({ text: textOf(match), start, end })),
  }
}
