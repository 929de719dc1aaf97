/*
 * Makes regular expressions from script values, reads their members and turns matches into script
 * values. A SandboxRegExp wraps a host RegExp that all uses share, and with it the position in
 * lastIndex. Errors of the host's parser are caught and thrown again as a SyntaxError with advice
 * on what to write instead. The string methods use toHostRegex and matchToValue too, so matches
 * look alike in both places.
 */
import { coerceToString } from "../value/coerce.ts"
import { InterpreterRuntimeError } from "../value/errors.ts"
import { type Args, type Data, dataOf, isBlockedMember, SandboxRegExp, type Value } from "../value/Value.ts"
import { type Methods, methodOf } from "./members.ts"

const escapeRegexHint =
  "To match this text literally, put a backslash before each of its special characters, or use String.includes, String.indexOf or String.split, which take plain text."

const syntaxError = (message: string) => new InterpreterRuntimeError(message, { name: "SyntaxError" })

/** The host repeats the expression before it comes to the point. */
const reasonOf = (error: unknown) =>
  (error as Error).message.replace(/^Invalid regular expression: .*: (?=[^:]+$)/s, "")

/**
 * Needed because typeof calls null an "object", which would mislead in a message.
 */
export const kindOf = (value: Value): string => (value === null ? "null" : typeof value)

/** The named groups as scripts may see them. */
export const groupsOf = (groups: Readonly<Record<string, string | undefined>>): Data =>
  dataOf(Object.entries(groups).filter(([name]) => !isBlockedMember(name)))

/** An array with the text and its groups, which also knows its place. */
export const matchToValue = (match: RegExpExecArray | RegExpMatchArray): Array<Value> =>
  Object.assign(
    Array.from<Value>(match),
    { index: match.index ?? 0 },
    match.groups && { groups: groupsOf(match.groups) },
  )

/** What a method of texts searches for. */
export const toHostRegex = (pattern: Value, method: string, flags = ""): RegExp => {
  // The flags parameter doesn't touch an existing expression, so a caller that needs g must check
  // for it. The host object isn't copied: a method that moves lastIndex moves it for the script's
  // value as well.
  if (pattern instanceof SandboxRegExp) return pattern.host
  if (typeof pattern !== "string")
    throw new InterpreterRuntimeError(
      `String.${method} expects a regular expression (a /pattern/flags literal or new RegExp(...)) or a string pattern, not ${kindOf(pattern)}.`,
    )
  try {
    // A text is read as a pattern here, not literally: "a.c" also finds "abc".
    return new RegExp(pattern, flags)
  } catch (error) {
    const received = `String.${method} received the string ${JSON.stringify(pattern)}`
    throw syntaxError(
      `${received}, which is not a valid regular expression pattern (${reasonOf(error)}). ${escapeRegexHint}`,
    )
  }
}

/**
 * Given flags replace those of the expression, even when empty: for /a/gi, no second argument
 * keeps "gi" and "" removes both.
 */
const flagsOf = ([pattern, flags]: Args): string => {
  if (typeof flags === "string") return flags
  if (flags !== undefined)
    throw new InterpreterRuntimeError(
      `RegExp flags must be a string of flag characters (e.g. "g", "gi"), not ${kindOf(flags)}.`,
    )
  return pattern instanceof SandboxRegExp ? pattern.host.flags : ""
}

export const constructRegExp = (args: Args): SandboxRegExp => {
  const [given] = args
  // Without arguments the pattern is empty and matches at every place.
  const pattern = given instanceof SandboxRegExp ? given.host.source : args.length === 0 ? "" : coerceToString(given)
  const flags = flagsOf(args)
  try {
    return new SandboxRegExp(new RegExp(pattern, flags))
  } catch (error) {
    const reason = reasonOf(error)
    // The host throws the same kind of error for a bad pattern and for bad flags, so the wording
    // decides. It is tested after reasonOf has cut off the repeated pattern; otherwise the text
    // "flag(" would be taken for a mistake in the flags.
    if (/flag/i.test(reason))
      throw syntaxError(
        `new RegExp(...) received invalid flags ${JSON.stringify(flags)} (${reason}). Valid flags are d, g, i, m, s, u, v, and y.`,
      )
    throw syntaxError(
      `new RegExp(...) received ${JSON.stringify(pattern)}, which is not a valid regular expression pattern (${reason}). ${escapeRegexHint}`,
    )
  }
}

const properties = [
  "source",
  "flags",
  "lastIndex",
  "global",
  "ignoreCase",
  "multiline",
  "dotAll",
  "unicode",
  "unicodeSets",
  "sticky",
  "hasIndices",
] as const

const methods: Methods<SandboxRegExp> = {
  // With g or y the host continues at lastIndex, so equal calls can differ: /a/g on "a" gives
  // true, then false, then true again.
  test: ({ host }, [text]) => host.test(coerceToString(text)),
  exec: ({ host }, [text]) => {
    const match = host.exec(coerceToString(text))
    // No match is null, which goes to the script as it is.
    return match && matchToValue(match)
  },
  toString: (value: SandboxRegExp) => coerceToString(value),
}

export const regExpMember = (value: SandboxRegExp, key: string | number): Value => {
  // Properties are read from the host at this moment, so lastIndex is current. A numeric key
  // equals none of the names and goes on to the methods.
  const property = properties.find((name) => name === key)
  return property ? value.host[property] : methodOf(methods, value, key)
}
