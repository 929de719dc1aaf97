/*
 * Evaluates the binary and unary operators of a program by running the host's own operators on its
 * values. A binary operator first passes a guard that refuses values which aren't data. It is then
 * sought among the operators that need their operands as given, and after that among those that
 * work on primitives, for which both sides are coerced. An operator found in neither table raises
 * an error, as does an unknown unary one.
 */
import { coerceToPrimitive, coerceToString } from "../value/coerce.ts"
import { invalidData, InterpreterRuntimeError } from "../value/errors.ts"
import { opaqueIn } from "../value/references.ts"
import { Reference, SandboxDate, SandboxValue, type Value } from "../value/Value.ts"

/** The language's own operators take whatever they get. */
type Operand = any

const arithmetic: Readonly<Record<string, (left: Operand, right: Operand) => Value>> = {
  "-": (left, right) => left - right,
  "*": (left, right) => left * right,
  "/": (left, right) => left / right,
  "%": (left, right) => left % right,
  "**": (left, right) => left ** right,
  "<": (left, right) => left < right,
  "<=": (left, right) => left <= right,
  ">": (left, right) => left > right,
  ">=": (left, right) => left >= right,
  "&": (left, right) => left & right,
  "|": (left, right) => left | right,
  "^": (left, right) => left ^ right,
  "<<": (left, right) => left << right,
  ">>": (left, right) => left >> right,
  ">>>": (left, right) => left >>> right,
}

const isObject = (value: Value): value is Extract<Value, object> => typeof value === "object" && value !== null

/** A date is added as a text, and compared as a number. */
const added = (value: Value): Operand =>
  value instanceof SandboxDate ? coerceToString(value) : coerceToPrimitive(value)

/**
 * Two objects are equal only if they are the same one. As soon as one side is a primitive both are
 * coerced first, so the host's loose comparison sees primitives and doesn't convert an object by
 * its own rules.
 */
const equals = (left: Value, right: Value) =>
  // oxlint-disable-next-line eqeqeq
  isObject(left) && isObject(right) ? left === right : coerceToPrimitive(left) == coerceToPrimitive(right)

const isKeyOf = (key: Value, container: Value) => {
  if (!isObject(container))
    throw new InterpreterRuntimeError("The 'in' operator requires a data object on the right-hand side.")
  // A reference has no keys to show. Without this, the test below would answer for the fields of
  // the host's wrapper object.
  if (container instanceof Reference) return false
  // Own keys only, and as text: `0 in [5]` looks for "0" and is true, while "map" in the same list
  // is false, as that name is inherited.
  return Object.hasOwn(container, String(coerceToPrimitive(key)))
}

const others: Readonly<Record<string, (left: Value, right: Value) => Value>> = {
  "+": (left, right) => added(left) + added(right),
  "==": equals,
  "!=": (left, right) => !equals(left, right),
  "===": (left, right) => left === right,
  "!==": (left, right) => left !== right,
  in: isKeyOf,
}

const isOpaque = (value: Value) => value instanceof Reference && !(value instanceof SandboxValue)

const equalities: ReadonlySet<string> = new Set(["==", "!=", "===", "!=="])

/** Some answers don't depend on what lies in an object, and loops ask for these about all that they have gathered. */
const dependsOnParts = (operator: string, left: Value, right: Value) =>
  equalities.has(operator) ? isObject(left) && isObject(right) : operator !== "in"

/**
 * Two primitives return at once. Otherwise the cost depends on the operator: `list === undefined`
 * looks at the list itself, while `list + ""` has its parts searched too, because they end up in
 * the text.
 */
const requireData = (operator: string, left: Value, right: Value) => {
  if (!isObject(left) && !isObject(right)) return
  const isRefused = dependsOnParts(operator, left, right)
    ? (opaqueIn(left) ?? opaqueIn(right))
    : isOpaque(left) || isOpaque(right)
  if (isRefused) throw invalidData("Binary operators require data values in RivuZidi.")
}

export const applyBinaryOperator = (operator: string, left: Value, right: Value): Value => {
  // Has to come before the lookups, since both tables go straight to comparing or coercing.
  requireData(operator, left, right)
  const other = others[operator]
  if (other) return other(left, right)
  const compute = arithmetic[operator]
  if (!compute) throw new InterpreterRuntimeError(`Unsupported binary operator '${operator}'.`)
  return compute(coerceToPrimitive(left), coerceToPrimitive(right))
}

export const applyUnaryOperator = (operator: string, value: Value): Value => {
  // The parts are searched for each unary operator, as coercion may read them.
  if (opaqueIn(value)) throw invalidData("Unary operators require data values in RivuZidi.")
  const operand: Operand = coerceToPrimitive(value)
  if (operator === "+") return +operand
  if (operator === "-") return -operand
  if (operator === "~") return ~operand
  throw new InterpreterRuntimeError(`Unsupported unary operator '${operator}'.`)
}
