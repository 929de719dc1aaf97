/*
 * Gives texts their methods and String its static functions. A member read arrives at
 * stringMember, which answers length and indices itself and looks up the rest in the table. Simple
 * entries are made by standard, which checks the arguments and calls the host's method of the same
 * name; the others have rules of their own. Searching methods get a host RegExp from
 * regularExpressions.ts, and replacing with a function runs in two passes.
 */
import { coerceToString } from "../value/coerce.ts"
import { boundedData } from "../value/copy.ts"
import { InterpreterRuntimeError } from "../value/errors.ts"
import { type Args, Callback, type Members, SandboxRegExp, type Value } from "../value/Value.ts"
import { type Methods, methodOf } from "./members.ts"
import { groupsOf, matchToValue, toHostRegex } from "./regularExpressions.ts"
import { type Expected, requireArguments } from "./requireArguments.ts"

type Native = (...args: Args) => Value

/** As in the language, once the arguments are of these kinds. Others are ignored. */
const standard =
  (...expected: ReadonlyArray<Expected>) =>
  (text: string, args: Args, name: string): Value => {
    requireArguments(`String.${name}`, args, expected)
    // The name is the key in the table, so an entry must be called exactly like the host's method.
    // Arguments after the expected ones are cut off: a locale given to localeCompare never reaches
    // the host.
    return (text as unknown as Record<string, Native>)[name]?.(...args.slice(0, expected.length))
  }

const normalize = (text: string, args: Args): Value => {
  requireArguments("String.normalize", args, ["optional string"])
  const [form = "NFC"] = args
  // Checked here so that the script gets an error that lists the forms, and not the host's own.
  if (!["NFC", "NFD", "NFKC", "NFKD"].includes(String(form)))
    throw new InterpreterRuntimeError(
      `String.normalize expects the form "NFC", "NFD", "NFKC", or "NFKD" (got ${JSON.stringify(form)}).`,
      { name: "RangeError" },
    )
  return text.normalize(String(form))
}

const split = (text: string, args: Args): Value => {
  // Without a separator the whole text is the one item. An explicit undefined is not the same: it
  // fails the check for a string below.
  if (args.length === 0) return [text]
  const [separator] = args
  const isPattern = separator instanceof SandboxRegExp
  if (!isPattern) requireArguments("String.split", args, ["string"])
  if (args[1] !== undefined && typeof args[1] !== "number")
    throw new InterpreterRuntimeError("String.split expects argument 2 to be a number.")
  // A text separates literally, so "." splits at dots, unlike in match, where it is a pattern. An
  // undefined limit means no limit.
  return text.split(isPattern ? separator.host : String(separator), args[1])
}

const repeat = (text: string, args: Args): Value => {
  requireArguments("String.repeat", args, ["number"])
  const count = Number(args[0])
  // Refuses NaN, Infinity and negative counts before the host would throw. A fraction is cut by
  // the host: 2.7 repeats twice.
  if (!Number.isFinite(count) || count < 0)
    throw new InterpreterRuntimeError("String.repeat expects a finite non-negative count.")
  return text.repeat(count)
}

/**
 * The expected kinds are made as long as the arguments, so that each one must be a text; numbers
 * aren't joined in silence.
 */
const concat = (text: string, args: Args): Value => {
  requireArguments(
    "String.concat",
    args,
    args.map(() => "string"),
  )
  return text + args.join("")
}

const match = (text: string, [pattern]: Args): Value => {
  const found = text.match(toHostRegex(pattern, "match"))
  if (!found) return null
  // With the g flag the host gives a bare list of texts without an index; without it, one match
  // with its groups. The test is against undefined because 0 is a valid index.
  return found.index === undefined ? [...found] : matchToValue(found)
}

/**
 * The host throws for matchAll and replaceAll without g; this comes first and shows the expression
 * to write.
 */
const requireGlobal = ({ source, flags, global }: RegExp, name: string, instead: string) => {
  if (!global)
    throw new InterpreterRuntimeError(
      `String.${name} requires a regular expression with the global (g) flag: write /${source}/${flags}g, or use ${instead}.`,
    )
}

const matchAll = (text: string, [pattern]: Args): Value => {
  // A text is compiled with g and so passes the next check; an expression of the script keeps its
  // own flags and may fail it.
  const expression = toHostRegex(pattern, "matchAll", "g")
  requireGlobal(expression, "matchAll", "String.match for a single match")
  // The host's matchAll works on a copy of the expression, so the script's lastIndex stays where
  // it was.
  return Array.from(text.matchAll(expression), matchToValue)
}

const search = (text: string, [pattern]: Args): Value => text.search(toHostRegex(pattern, "search"))

type Replacing = "replace" | "replaceAll"

/**
 * Here a text stays literal and is not compiled as in match: replacing "." changes dots alone.
 */
const soughtOf = (pattern: Value, name: Replacing): RegExp | string => {
  if (!(pattern instanceof SandboxRegExp)) {
    requireArguments(`String.${name}`, [pattern], ["string"])
    return String(pattern)
  }
  if (name === "replaceAll") requireGlobal(pattern.host, name, "String.replace to replace only the first match")
  return pattern.host
}

/** The function is asked once everything is found: it may call tools, and can't change what is found. */
const replaceBy = (text: string, sought: RegExp | string, callback: Callback, name: Replacing): Value => {
  const matches: Array<{ readonly args: Args; readonly found: string; readonly offset: number }> = []
  // This call of the host just collects the matches; the text it builds is thrown away.
  text[name](sought, (found: string, ...others: ReadonlyArray<unknown>) => {
    // The host passes the groups, the offset, the whole text and, if the pattern has named groups,
    // an object with them. So the last one is either that object or a text.
    const groups = others.at(-1)
    const args = typeof groups === "object" ? [...others.slice(0, -1), groupsOf(groups as {})] : others
    // Groups are texts or undefined, so the first number is the offset.
    const offset = others.find((other) => typeof other === "number") ?? 0
    matches.push({ args: [found, ...(args as Args)], found, offset })
    return ""
  })
  // Marks where the uncopied rest of the text begins. For "a1b2" and /\d/g with a function that
  // gives "x", the rounds add "a" and "x", then "b" and "x", with end at 2 and then 4.
  let end = 0
  let result = ""
  for (const { args, found, offset } of matches) {
    // Earlier replacements are finished before the next call, and an error in the function ends
    // the whole replacement.
    const replacement = boundedData(callback.call(args), `String.${name} replacer result`)
    result += text.slice(end, offset) + coerceToString(replacement)
    end = offset + found.length
  }
  return result + text.slice(end)
}

const replacing =
  (name: Replacing) =>
  (text: string, [pattern, replacement]: Args): Value => {
    const sought = soughtOf(pattern, name)
    if (replacement instanceof Callback) return replaceBy(text, sought, replacement, name)
    if (typeof replacement !== "string")
      throw new InterpreterRuntimeError(`String.${name} expects argument 2 to be a string.`)
    // In a replacement text the host still reads signs such as $& and $1; the result of a function
    // is inserted as it is.
    return text[name](sought, replacement)
  }

const methods: Methods<string> = {
  toLowerCase: standard(),
  toUpperCase: standard(),
  trim: standard(),
  trimStart: standard(),
  trimLeft: standard(),
  trimEnd: standard(),
  trimRight: standard(),
  localeCompare: standard("string"),
  normalize,
  split,
  slice: standard("optional number", "optional number"),
  includes: standard("string", "optional number"),
  startsWith: standard("string", "optional number"),
  endsWith: standard("string", "optional number"),
  indexOf: standard("string", "optional number"),
  lastIndexOf: standard("string", "optional number"),
  replace: replacing("replace"),
  replaceAll: replacing("replaceAll"),
  match,
  matchAll,
  search,
  repeat,
  padStart: standard("number", "optional string"),
  padEnd: standard("number", "optional string"),
  charAt: standard("optional number"),
  at: standard("optional number"),
  charCodeAt: standard("optional number"),
  codePointAt: standard("optional number"),
  substring: standard("optional number", "optional number"),
  substr: standard("optional number", "optional number"),
  toString: (text: string) => text,
  concat,
}

/**
 * An index may come as a number or as digits: 1 and "1" both give "b" for "abc". Past the end the
 * result is undefined.
 */
export const stringMember = (text: string, key: string | number): Value => {
  if (key === "length") return text.length
  return typeof key === "number" || /^\d+$/.test(key) ? text[Number(key)] : methodOf(methods, text, key)
}

/**
 * Codes are converted one by one, so a long list isn't spread into one host call. Two halves of a
 * surrogate pair still make one character once they are joined.
 */
const fromCodes = (name: "fromCharCode" | "fromCodePoint") => (codes: Args) => {
  if (codes.some((code) => typeof code !== "number"))
    throw new InterpreterRuntimeError(`String.${name} expects number arguments.`)
  return codes.map((code) => String[name](Number(code))).join("")
}

export const stringStatics: Members = {
  fromCharCode: fromCodes("fromCharCode"),
  fromCodePoint: fromCodes("fromCodePoint"),
}
