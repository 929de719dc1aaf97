/** What a script catches, or makes by `new Error(…)`. */
import { normalizeError } from "./normalizeError.ts"
import { InterpreterRuntimeError, ProgramThrow } from "./errors.ts"
import { type Data, dataOf, type Value } from "./Value.ts"

export const errorConstructors: ReadonlySet<string> = new Set([
  "Error",
  "TypeError",
  "RangeError",
  "SyntaxError",
  "ReferenceError",
  "URIError",
  "EvalError",
])

/** Which error it is. A script can change the field `name`, but not this. */
const brands = new WeakMap<object, string>()

export const createErrorValue = (name: string, message: string): Data => {
  const value = dataOf([
    ["name", name],
    ["message", message],
  ])
  brands.set(value, name)
  return value
}

export const errorBrandName = (value: Value): string | undefined =>
  typeof value === "object" && value !== null ? brands.get(value) : undefined

export const caughtErrorValue = (thrown: unknown): Value => {
  if (thrown instanceof ProgramThrow) return thrown.value
  if (thrown instanceof InterpreterRuntimeError) return createErrorValue(thrown.name, thrown.message)
  const name = thrown instanceof Error && errorConstructors.has(thrown.name) ? thrown.name : "Error"
  return createErrorValue(name, normalizeError(thrown).message)
}
