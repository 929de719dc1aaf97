/*
 * Makes URL and URLSearchParams values from script input and handles reading and changing them.
 * Both wrap host objects, which do the parsing and encoding. Arguments become texts through
 * uriArgument before the host sees them, and failures are thrown as type errors that name the
 * call. Names of fields are looked up in fixed lists, so a script reaches no other property of the
 * host.
 */
import { coerceToString } from "../value/coerce.ts"
import { boundedData } from "../value/copy.ts"
import { typeError } from "../value/errors.ts"
import {
  type Args,
  isData,
  type Members,
  SandboxMap,
  SandboxURL,
  SandboxURLSearchParams,
  SandboxValue,
  type Value,
} from "../value/Value.ts"
import { type Methods, methodOf, requireCallback } from "./members.ts"

/** A value as a piece of an address. */
export const uriArgument = (value: Value, label: string): string => coerceToString(boundedData(value, label))

/**
 * An unusable address gives undefined instead of an error, so each caller decides: the constructor
 * throws, canParse gives false and parse gives null. Failures while making the texts still throw.
 */
const parse = ([input, base]: Args, label: string): URL | undefined => {
  const address = uriArgument(input, `${label} input`)
  return URL.parse(address, base === undefined ? undefined : uriArgument(base, `${label} base`)) ?? undefined
}

export const constructURL = (args: Args): SandboxURL => {
  if (args.length === 0) throw typeError("new URL(...) requires a URL string and an optional base URL.")
  const url = parse(args, "new URL")
  if (url) return new SandboxURL(url)
  // The base is mentioned if one was given, since the host doesn't tell which of the two was
  // wrong.
  throw typeError(`new URL(...) received an invalid URL${args[1] === undefined ? "" : " or base URL"}.`)
}

/**
 * Both statics differ just in what they make of the parsed address, which is why finish also gets
 * the undefined of a failure.
 */
const parsing = (name: string, finish: (url: URL | undefined) => Value) => (args: Args) => {
  if (args.length === 0) throw typeError(`URL.${name} requires a URL argument.`)
  return finish(parse(args, `URL.${name}`))
}

export const urlStatics: Members = {
  canParse: parsing("canParse", (url) => url !== undefined),
  parse: parsing("parse", (url) => (url ? new SandboxURL(url) : null)),
}

const readOnly = ["origin"] as const
/**
 * This list decides what can be assigned; a name moved here from readOnly is passed to the host's
 * setter.
 */
const writable = [
  "href",
  "protocol",
  "username",
  "password",
  "host",
  "hostname",
  "port",
  "pathname",
  "search",
  "hash",
] as const

const urlMethods: Methods<SandboxURL> = {
  toString: ({ host }: SandboxURL) => host.href,
  toJSON: ({ host }) => host.href,
}

/** A field that an address shows; assigning to one of the first changes it. */
export const urlProperty = (key: string | number) => [...writable, ...readOnly].find((name) => name === key)

/**
 * The parameters are a value of their own and not a text, so they are answered before the fields
 * that are read from the host.
 */
export const urlMember = (url: SandboxURL, key: string | number): Value => {
  if (key === "searchParams") return url.searchParams
  const property = urlProperty(key)
  return property ? url.host[property] : methodOf(urlMethods, url, key)
}

export const setURLProperty = ({ host }: SandboxURL, key: string | number, value: Value): void => {
  // Everything outside the list throws, origin and searchParams included.
  const property = writable.find((name) => name === key)
  if (!property) throw typeError(`URL.${key} is read-only.`)
  const text = uriArgument(value, `URL.${key} value`)
  try {
    // The host changes related fields too: a new host also shows in href. For href a text that is
    // no URL throws, while an unusable port is ignored and the old one stays.
    host[property] = text
  } catch {
    throw typeError(`URL.${key} received an invalid value.`)
  }
}

/**
 * Exactly two items are required, so ["a"] and ["a", "b", "c"] both throw.
 */
const pairOf = (pair: Value): [string, string] => {
  if (!Array.isArray(pair) || pair.length !== 2)
    throw typeError("new URLSearchParams(...) expects an array of [name, value] pairs.")
  return [uriArgument(pair[0], "URLSearchParams name"), uriArgument(pair[1], "URLSearchParams value")]
}

/**
 * The order of the cases matters: a text is parsed as a query, so "?a=1&b=2" gives two pairs, and
 * lists must be taken as pairs before plain data is read by its keys.
 */
const paramsOf = (init: Value): URLSearchParams => {
  if (init === undefined) return new URLSearchParams()
  if (typeof init !== "object" || init === null) return new URLSearchParams(coerceToString(init))
  // Makes a copy, so later changes to one don't show in the other.
  if (init instanceof SandboxURLSearchParams) return new URLSearchParams(init.host)
  if (init instanceof SandboxMap) return new URLSearchParams([...init.host].map(pairOf))
  // Any other SandboxValue has no fields to offer and gives empty parameters.
  if (init instanceof SandboxValue) return new URLSearchParams()
  if (Array.isArray(init)) return new URLSearchParams(init.map(pairOf))
  boundedData(init, "new URLSearchParams input")
  const fields = isData(init) ? Object.entries(init) : []
  return new URLSearchParams(fields.map(([key, value]): [string, string] => [key, coerceToString(value)]))
}

export const constructURLSearchParams = (init: Value): SandboxURLSearchParams =>
  new SandboxURLSearchParams(paramsOf(init))

/** Checks how many arguments there are, and makes texts of all that are given. */
const taking =
  (count: number, run: (params: URLSearchParams, args: ReadonlyArray<string>) => Value | void) =>
  ({ host }: SandboxURLSearchParams, args: Args, name: string): Value | void => {
    if (args.length < count)
      throw typeError(`URLSearchParams.${name} requires ${count} argument${count === 1 ? "" : "s"}.`)
    // For methods with one required argument an undefined second one counts as left out: has("a",
    // undefined) asks for the name alone. Otherwise it would be turned into a text and compared
    // with the values. With two required arguments it stays and is converted.
    const given = args[1] === undefined && count < 2 ? args.slice(0, 1) : args
    return run(
      host,
      given.map((value, index) => uriArgument(value, `URLSearchParams.${name} argument ${index + 1}`)),
    )
  }

/**
 * The defaults for required arguments satisfy the types, as taking has already counted them. The
 * value of delete and has has no default: undefined tells the host to go by the name alone.
 */
const methods: Methods<SandboxURLSearchParams> = {
  append: taking(2, (params, [name = "", value = ""]) => params.append(name, value)),
  delete: taking(1, (params, [name = "", value]) => params.delete(name, value)),
  get: taking(1, (params, [name = ""]) => params.get(name)),
  getAll: taking(1, (params, [name = ""]) => params.getAll(name)),
  has: taking(1, (params, [name = "", value]) => params.has(name, value)),
  set: taking(2, (params, [name = "", value = ""]) => params.set(name, value)),
  sort: ({ host }) => host.sort(),
  // The host gives iterators here; scripts get finished lists, which later changes don't affect.
  keys: ({ host }) => [...host.keys()],
  values: ({ host }) => [...host.values()],
  entries: ({ host }) => [...host],
  toString: ({ host }: SandboxURLSearchParams) => host.toString(),
  forEach: (params, [callback]) => {
    const visit = requireCallback(callback, "URLSearchParams.forEach")
    // Walks over a copy of the pairs, so a callback that adds or deletes some doesn't change which
    // ones are visited. The value comes before the name, as in the host's forEach.
    for (const [name, value] of [...params.host]) visit.call([value, name, params])
    return undefined
  },
}

/**
 * The size is a number that is read directly, not a method, so it is answered before the table.
 */
export const urlSearchParamsMember = (params: SandboxURLSearchParams, key: string | number): Value =>
  key === "size" ? params.host.size : methodOf(methods, params, key)
