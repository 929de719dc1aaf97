/** Everything that changes a variable or a field. */
import type { AssignmentExpression, Expression, MemberExpression, Pattern, UpdateExpression } from "acorn"
import { coerceToNumber } from "../value/coerce.ts"
import { InterpreterRuntimeError, invalidData, locate } from "../value/errors.ts"
import { opaqueIn } from "../value/references.ts"
import type { Value } from "../value/Value.ts"
import { evaluateExpression } from "./evaluate.ts"
import { type Key, readMember, toPropertyKey, writeMember } from "./members.ts"
import { applyBinaryOperator } from "./operators.ts"
import type { Scope } from "./Scope.ts"

/** What can be read and written. */
interface Place {
  readonly read: () => Value
  readonly write: (value: Value) => void
}

export const keyOf = ({ property, computed }: MemberExpression, scope: Scope): Key => {
  if (computed) return toPropertyKey(evaluateExpression(property as Expression, scope))
  if (property.type === "Identifier") return property.name
  throw new InterpreterRuntimeError("Private names are not supported in RivuZidi.", { node: property })
}

const placeOf = (target: Expression | Pattern, scope: Scope): Place => {
  if (target.type === "Identifier")
    return { read: () => scope.get(target.name), write: (value) => scope.set(target.name, value) }
  if (target.type !== "MemberExpression")
    throw new InterpreterRuntimeError("Assignment target must be an Identifier or MemberExpression.", { node: target })
  const holder = evaluateExpression(target.object, scope)
  const key = keyOf(target, scope)
  return {
    read: () => readMember(holder, key),
    write: (value) => {
      try {
        writeMember(holder, key, value)
      } catch (error) {
        throw locate(error, target)
      }
    },
  }
}

const isDecided: Readonly<Record<string, (current: Value) => boolean>> = {
  "??=": (current) => current !== null && current !== undefined,
  "||=": Boolean,
  "&&=": (current) => !current,
}

export const evaluateAssignment = ({ operator, left, right }: AssignmentExpression, scope: Scope): Value => {
  const decided = isDecided[operator]
  if (decided) {
    const place = placeOf(left, scope)
    const current = place.read()
    if (decided(current)) return current
    const value = evaluateExpression(right, scope)
    place.write(value)
    return value
  }
  // The value comes first, before anything of its target.
  const incoming = evaluateExpression(right, scope)
  const place = placeOf(left, scope)
  const value = operator === "=" ? incoming : applyBinaryOperator(operator.slice(0, -1), place.read(), incoming)
  place.write(value)
  return value
}

export const evaluateUpdate = ({ operator, argument, prefix }: UpdateExpression, scope: Scope): Value => {
  const place = placeOf(argument, scope)
  const current = place.read()
  if (opaqueIn(current)) throw invalidData("Unary operators require data values in RivuZidi.")
  const before = coerceToNumber(current)
  const after = operator === "++" ? before + 1 : before - 1
  place.write(after)
  return prefix ? after : before
}
