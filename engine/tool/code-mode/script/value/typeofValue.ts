/** What `typeof` and `instanceof` say. */
import { InterpreterRuntimeError } from "./errors.ts"
import { errorBrandName } from "./ErrorValue.ts"
import {
  Callable,
  Converter,
  ErrorConstructor,
  Namespace,
  SandboxDate,
  SandboxMap,
  SandboxRegExp,
  SandboxSet,
  SandboxURL,
  SandboxURLSearchParams,
  ScriptPromise,
  ToolReference,
  type Value,
} from "./Value.ts"

const plainNamespaces: ReadonlySet<string> = new Set(["Math", "JSON", "console"])

export const typeofValue = (value: Value): string => {
  if (value instanceof Callable) return "function"
  if (value instanceof Namespace) return plainNamespaces.has(value.name) ? "object" : "function"
  if (value instanceof ToolReference) return value.path.length > 0 ? "function" : "object"
  return typeof value
}

const isInstance: Readonly<Record<string, (value: Value) => boolean>> = {
  Date: (value) => value instanceof SandboxDate,
  RegExp: (value) => value instanceof SandboxRegExp,
  Map: (value) => value instanceof SandboxMap,
  Set: (value) => value instanceof SandboxSet,
  URL: (value) => value instanceof SandboxURL,
  URLSearchParams: (value) => value instanceof SandboxURLSearchParams,
  Promise: (value) => value instanceof ScriptPromise,
  Array: (value) => Array.isArray(value),
  Object: (value) => value !== null && (typeof value === "object" || typeofValue(value) === "function"),
  // These hold for objects around a number and the like, which scripts don't have.
  Number: () => false,
  String: () => false,
  Boolean: () => false,
}

export const instanceofValue = (left: Value, right: Value): boolean => {
  if (right instanceof ErrorConstructor) {
    const name = errorBrandName(left)
    return name !== undefined && (right.name === "Error" || right.name === name)
  }
  const test = (right instanceof Namespace || right instanceof Converter) && isInstance[right.name]
  if (test) return test(left)
  throw new InterpreterRuntimeError(
    "The right-hand side of 'instanceof' must be a constructor RivuZidi knows: Error (or a specific error type like TypeError), Date, RegExp, Map, Set, URL, URLSearchParams, Array, Object, or Promise.",
  )
}
