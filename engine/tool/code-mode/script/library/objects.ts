/*
 * Supplies the functions of Object for plain data. Each call first looks for a tool reference as
 * its first argument, which goes to ofTools; other calls go to the table of statics. Inputs read
 * for their keys or values pass boundedData first, except Map and URLSearchParams values, which
 * are read from their host objects. New objects are filled through set, which guards the names of
 * properties.
 */
import { coerceToString } from "../value/coerce.ts"
import { boundedData } from "../value/copy.ts"
import { InterpreterRuntimeError, invalidData } from "../value/errors.ts"
import {
  type Args,
  Callable,
  type Data,
  emptyData,
  isBlockedMember,
  isData,
  type Members,
  Namespace,
  SandboxMap,
  SandboxURLSearchParams,
  SandboxValue,
  ToolReference,
  type Value,
} from "../value/Value.ts"
import { memberOf } from "./members.ts"

/**
 * Indices count as keys and come as texts: a list of two gives "0" and "1", holes included. A
 * SandboxValue has no keys to show, so it gives an empty list instead of an error.
 */
const keys = ([value]: Args): Value => {
  boundedData(value, "Object.keys input")
  if (value instanceof SandboxValue) return []
  if (Array.isArray(value)) return Array.from(value.keys(), String)
  if (isData(value)) return Object.keys(value)
  throw new InterpreterRuntimeError("Object.keys expects a data object or array.")
}

/**
 * A SandboxValue stands for an object without properties, so values and entries of a Map are empty
 * lists.
 */
const dataOf = (value: Value, name: string): Data => {
  if (value instanceof SandboxValue) return emptyData()
  if (isData(value)) return value
  throw new InterpreterRuntimeError(`Object.${name} expects a data object.`)
}

/**
 * The check has to come before dataOf, since it is the checked result that is read.
 */
const checkedData = (value: Value, name: string): Data => dataOf(boundedData(value, `Object.${name} input`), name)

/**
 * Names in computed objects come from the script's data, so each has to be tested here before it
 * is written. A blocked name fails the whole call; it isn't skipped.
 */
const set = (data: Data, key: string, value: Value) => {
  if (isBlockedMember(key)) throw new InterpreterRuntimeError(`Property '${key}' is not available in RivuZidi.`)
  data[key] = value
}

/** Gives a new object: the first argument is a source like the others. */
const assign = (sources: Args): Value => {
  const result = emptyData()
  for (const source of sources) {
    // These sources add nothing. Other sources must be data, and for a key in several of them the
    // last value stays: {a: 1} and {a: 2} give {a: 2}.
    if (source === null || source === undefined || source instanceof SandboxValue) continue
    if (!isData(boundedData(source, "Object.assign input")))
      throw new InterpreterRuntimeError("Object.assign expects data objects.")
    for (const [key, value] of Object.entries(source)) set(result, key, value)
  }
  return result
}

/**
 * Keys become texts, so the Map keys 1 and "1" fall together in fromEntries and the later item
 * stays. In a list, items of a pair after the second are ignored.
 */
const pairsOf = (value: Value): ReadonlyArray<readonly [string, Value]> => {
  if (value instanceof SandboxURLSearchParams) return [...value.host]
  if (value instanceof SandboxMap) return Array.from(value.host, ([key, item]) => [coerceToString(key), item])
  boundedData(value, "Object.fromEntries input")
  if (!Array.isArray(value))
    throw new InterpreterRuntimeError("Object.fromEntries expects an array of [key, value] pairs.")
  return value.map((pair) => {
    if (!Array.isArray(pair)) throw new InterpreterRuntimeError("Object.fromEntries expects [key, value] pairs.")
    return [coerceToString(pair[0]), pair[1]]
  })
}

const fromEntries = ([value]: Args): Value => {
  const result = emptyData()
  for (const [key, item] of pairsOf(value)) set(result, key, item)
  return result
}

const statics: Members = {
  keys,
  values: ([value]) => Object.values(checkedData(value, "values")),
  entries: ([value]) => Object.entries(checkedData(value, "entries")),
  // Loops ask this of all that they have gathered, and what lies in the object doesn't matter.
  hasOwn: ([value, key]) => Object.hasOwn(dataOf(value, "hasOwn"), coerceToString(key)),
  assign,
  fromEntries,
}

/** The namespace `Object`, which can also name the tools. */
export const objectNamespace = (toolKeys: (path: ReadonlyArray<string>) => ReadonlyArray<string>): Namespace => {
  // Just keys can be answered for tools; the list is copied so that the script doesn't get the one
  // of toolKeys.
  const ofTools = (name: string, { path }: ToolReference): Value => {
    if (name === "keys") return [...toolKeys(path)]
    throw invalidData(
      `Object.${name}(...) cannot read tool references: they are not plain data. Use Object.keys(tools) for names, or tools.$rivuzidi.search({ query }) for signatures.`,
    )
  }
  // Whether tools are meant shows in the arguments, so the choice is made at the call and not when
  // the member is read. The cast holds because statics has no numbers, the one case in which
  // memberOf gives no Callable.
  return new Namespace("Object", (name) => {
    const member = memberOf("Object", statics, name) as Callable
    return new Callable((args) => (args[0] instanceof ToolReference ? ofTools(name, args[0]) : member.call(args)))
  })
}
