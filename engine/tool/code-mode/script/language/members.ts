/** What a value shows of itself, and what of it can be changed. */
import { arrayMethods } from "../library/arrays.ts"
import { mapMember, setMember } from "../library/collections.ts"
import { dateMember } from "../library/dates.ts"
import { memberOf, methodOf } from "../library/members.ts"
import { numberMember } from "../library/numbers.ts"
import { regExpMember } from "../library/regularExpressions.ts"
import { stringMember } from "../library/strings.ts"
import { setURLProperty, urlMember, urlProperty, urlSearchParamsMember } from "../library/urls.ts"
import { invalidData, InterpreterRuntimeError, unsupportedSyntax } from "../value/errors.ts"
import { rejectCircularInsertion } from "../value/rejectCircularInsertion.ts"
import {
  Converter,
  type Data,
  isBlockedMember,
  Namespace,
  Reference,
  SandboxDate,
  SandboxMap,
  SandboxRegExp,
  SandboxSet,
  SandboxURL,
  SandboxURLSearchParams,
  ScriptPromise,
  ToolReference,
  type Value,
} from "../value/Value.ts"

export type Key = string | number

export const toPropertyKey = (value: Value): Key => {
  if (typeof value === "string" || typeof value === "number") return value
  throw new InterpreterRuntimeError("Property key must be a string or number.")
}

export const requireAllowed = (key: Key): void => {
  if (isBlockedMember(key)) throw new InterpreterRuntimeError(`Property '${key}' is not available in RivuZidi.`)
}

/** The place of an element that a key names; nothing for other keys. */
const indexOf = (key: Key): number | undefined => {
  if (typeof key === "number") return key
  return /^\d+$/.test(key) ? Number(key) : undefined
}

const toolMember = ({ path }: ToolReference, key: Key): Value => {
  if (typeof key === "string" && !isBlockedMember(key)) return new ToolReference([...path, key])
  throw new InterpreterRuntimeError("Tool paths must use safe string property names.")
}

const namespaceMember = ({ name, read }: Namespace, key: Key): Value => {
  if (name === "Promise" || (typeof key === "string" && !isBlockedMember(key))) return read(String(key))
  throw new InterpreterRuntimeError(`${name}.${key} is not available in RivuZidi.`)
}

const chaining: ReadonlySet<Key> = new Set(["then", "catch", "finally"])

const promiseMember = (key: Key): never => {
  if (chaining.has(key))
    throw unsupportedSyntax(
      `Promise.prototype.${key} is not supported in RivuZidi; use await instead (with try/catch to handle failures) - e.g. \`const result = await tools.ns.tool(...)\`.`,
    )
  throw invalidData(
    "This value is an un-awaited Promise and has no readable properties; await it first - e.g. `const result = await tools.ns.tool(...)`.",
  )
}

const referenceMember = (value: Reference, key: Key): Value => {
  if (value instanceof ToolReference) return toolMember(value, key)
  if (value instanceof Namespace) return namespaceMember(value, key)
  if (value instanceof SandboxDate) return dateMember(value, key)
  if (value instanceof SandboxMap) return mapMember(value, key)
  if (value instanceof SandboxSet) return setMember(value, key)
  if (value instanceof SandboxRegExp) return regExpMember(value, key)
  if (value instanceof SandboxURL) return urlMember(value, key)
  if (value instanceof SandboxURLSearchParams) return urlSearchParamsMember(value, key)
  if (value instanceof ScriptPromise) return promiseMember(key)
  if (value instanceof Converter && Object.hasOwn(value.members, key))
    return memberOf(value.name, value.members, String(key))
  throw invalidData("RivuZidi runtime references are opaque and do not expose properties.")
}

const arrayMember = (list: ReadonlyArray<Value>, key: Key): Value => {
  const index = indexOf(key)
  if (index !== undefined) return list[index]
  if (key === "length") return list.length
  const method = methodOf(arrayMethods, list as Array<Value>, key)
  if (method) return method
  requireAllowed(key)
  // A match also knows its place and its named groups.
  return Object.hasOwn(list, key) ? (list as unknown as Data)[key] : undefined
}

export const readMember = (value: Value, key: Key): Value => {
  if (typeof value === "string") return stringMember(value, key)
  if (typeof value === "number") return numberMember(value, key)
  if (typeof value !== "object" || value === null)
    throw new InterpreterRuntimeError("Cannot access a property on a non-object value.")
  if (Array.isArray(value)) return arrayMember(value, key)
  if (value instanceof Reference) return referenceMember(value, key)
  requireAllowed(key)
  return value[key]
}

/** Whether the value itself is the mistake when nothing can be read from it, rather than the key. */
export const hasMembers = (value: Value, key: Key): boolean => {
  if (typeof value !== "object" || value === null) return typeof value === "string" || typeof value === "number"
  if (value instanceof ScriptPromise) return chaining.has(key)
  return !(value instanceof Reference) || value instanceof ToolReference || value instanceof Namespace
}

const writeElement = (list: Array<Value>, key: Key, value: Value) => {
  if (key === "length") throw new InterpreterRuntimeError("Array length cannot be assigned in RivuZidi.")
  if (Object.hasOwn(arrayMethods, key))
    throw new InterpreterRuntimeError("Array methods cannot be assigned in RivuZidi.")
  const index = indexOf(key)
  if (index === undefined) return false
  // The language has no elements beyond these.
  if (!Number.isInteger(index) || index < 0 || index >= 2 ** 32 - 1)
    throw invalidData("Array assignment index must be a non-negative integer.")
  if (list[index] !== value) rejectCircularInsertion(list, value, "Array assignment result")
  list[index] = value
  return true
}

const writeField = (data: Data, key: Key, value: Value) => {
  requireAllowed(key)
  // Loops often store again what is there, after they have added to it.
  if (data[key] !== value) rejectCircularInsertion(data, value, "Object assignment result")
  data[key] = value
  return true
}

const write = (target: Value, key: Key, value: Value): boolean => {
  if (Array.isArray(target)) return writeElement(target, key, value)
  if (target instanceof SandboxURL && urlProperty(key)) {
    setURLProperty(target, key, value)
    return true
  }
  if (typeof target !== "object" || target === null || target instanceof Reference) return false
  return writeField(target, key, value)
}

export const writeMember = (target: Value, key: Key, value: Value): void => {
  if (write(target, key, value)) return
  // What can't even be read says so itself.
  readMember(target, key)
  throw new InterpreterRuntimeError("Only data fields may be assigned in RivuZidi.")
}
