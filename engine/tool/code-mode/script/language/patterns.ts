/** Binds names to what a value holds. */
import type { ArrayPattern, AssignmentProperty, ObjectPattern, Pattern, RestElement } from "acorn"
import { invalidData, InterpreterRuntimeError, locate } from "../value/errors.ts"
import { type Data, dataOf, isBlockedMember, isData, type Value } from "../value/Value.ts"
import { evaluateExpression } from "./evaluate.ts"
import type { Scope } from "./Scope.ts"

/**
 * Walks the pattern and gives the names it would bind, in source order: `{ a, b: [c, ...d] }`
 * gives a, c and d. Of a property its value is followed, not its key, and of a default only the
 * left side. A hole in an array pattern arrives as null and adds nothing. Duplicates are kept.
 */
export const collectPatternNames = (pattern: Pattern | null): ReadonlyArray<string> => {
  switch (pattern?.type) {
    case "Identifier":
      return [pattern.name]
    case "AssignmentPattern":
      return collectPatternNames(pattern.left)
    case "RestElement":
      return collectPatternNames(pattern.argument)
    case "ArrayPattern":
      return pattern.elements.flatMap(collectPatternNames)
    case "ObjectPattern":
      return pattern.properties.flatMap((part) => collectPatternNames(part.type === "RestElement" ? part : part.value))
    default:
      return []
  }
}

const keyOf = (property: AssignmentProperty): string => {
  const { key, computed, kind } = property
  // A literal key is read as text, so `{ 1: x }` looks for "1".
  const name = key.type === "Identifier" ? key.name : key.type === "Literal" ? String(key.value) : undefined
  // The test of `computed` can't be dropped: in `{ [k]: v }` the key is an identifier too, and
  // would pass for a property called k.
  if (computed || kind !== "init" || name === undefined)
    throw new InterpreterRuntimeError("Only named object destructuring properties are supported.", { node: property })
  if (isBlockedMember(name))
    throw new InterpreterRuntimeError(`Property '${name}' is not available in RivuZidi.`, { node: key })
  return name
}

/** What the other properties of the pattern leave. */
const restOf = (value: Data, properties: ObjectPattern["properties"]): Data => {
  // Calling keyOf for the siblings applies its refusals here as well. The rest element adds
  // undefined, which equals no key, as keys are text. For `{ a, ...others }` and a value with a =
  // 1 and b = 2, `others` gets b alone.
  const taken = new Set(properties.map((property) => (property.type === "RestElement" ? undefined : keyOf(property))))
  return dataOf(Object.entries(value).filter(([key]) => !taken.has(key)))
}

/**
 * Properties are bound one after the other in the same scope, so the default in `{ a, b = a }` can
 * use the name before it.
 */
const declareObject = ({ properties }: ObjectPattern, value: Value, isMutable: boolean, scope: Scope) => {
  if (!isData(value)) throw invalidData("Object destructuring requires a data object value.")
  for (const property of properties) {
    if (property.type === "RestElement") declarePattern(property.argument, restOf(value, properties), isMutable, scope)
    else declarePattern(property.value, value[keyOf(property)], isMutable, scope)
  }
}

const declareArray = ({ elements }: ArrayPattern, value: Value, isMutable: boolean, scope: Scope) => {
  // Stricter than the language: a string or another iterable is refused, not spread.
  if (!Array.isArray(value)) throw new InterpreterRuntimeError("Array destructuring requires an array value.")
  declareList(elements, value, isMutable, scope)
}

/** Each pattern gets the value at its place; the last one may take all that are left. */
export const declareList = (
  patterns: ReadonlyArray<Pattern | RestElement | null>,
  values: ReadonlyArray<Value>,
  isMutable: boolean,
  scope: Scope,
): void => {
  // A hole binds nothing but still counts as a place: `[a, , ...b]` on 1, 2, 3, 4 gives a = 1 and
  // b = [3, 4]. A place past the end reads undefined, which lets a default step in.
  for (const [index, pattern] of patterns.entries()) {
    if (pattern?.type === "RestElement") declarePattern(pattern.argument, values.slice(index), isMutable, scope)
    else if (pattern) declarePattern(pattern, values[index], isMutable, scope)
  }
}

/**
 * The nested patterns come back here through declareObject and declareArray, so this is the one
 * place where a name reaches the scope.
 */
export const declarePattern = (pattern: Pattern, value: Value, isMutable: boolean, scope: Scope): void => {
  try {
    switch (pattern.type) {
      case "Identifier":
        return scope.declare(pattern.name, value, isMutable)
      case "AssignmentPattern": {
        // Only undefined brings in the default; null, 0 and "" are kept. The default's expression
        // isn't evaluated unless it is needed.
        const given = value === undefined ? evaluateExpression(pattern.right, scope) : value
        return declarePattern(pattern.left, given, isMutable, scope)
      }
      case "ObjectPattern":
        return declareObject(pattern, value, isMutable, scope)
      case "ArrayPattern":
        return declareArray(pattern, value, isMutable, scope)
      default:
        throw new InterpreterRuntimeError(`Unsupported binding pattern '${pattern.type}'.`)
    }
  } catch (error) {
    // Each level of nesting catches, so an error passes the innermost pattern first and then those
    // around it.
    throw locate(error, pattern)
  }
}
