import type {
  LogicalExpression,
  MemberExpression,
  ObjectExpression,
  Property,
  TemplateLiteral,
  UnaryExpression,
} from "acorn"
import { constructRegExp } from "../library/regularExpressions.ts"
import { coerceToString } from "../value/coerce.ts"
import { boundedData } from "../value/copy.ts"
import { InterpreterRuntimeError, invalidData, locate } from "../value/errors.ts"
import { instanceofValue, typeofValue } from "../value/typeofValue.ts"
import { emptyData, isData, SandboxValue, ScriptPromise, type Value } from "../value/Value.ts"
import { evaluateAssignment, evaluateUpdate, keyOf } from "./assignment.ts"
import { evaluateCall, evaluateItems, evaluateNew } from "./calls.ts"
import { createFunction } from "./createFunction.ts"
import { evaluateExpression, type Expressions } from "./evaluate.ts"
import { hasMembers, readMember, requireAllowed, toPropertyKey } from "./members.ts"
import { applyBinaryOperator, applyUnaryOperator } from "./operators.ts"
import type { Scope } from "./Scope.ts"
import { skipped } from "./skipped.ts"

const evaluateLogical = ({ operator, left, right }: LogicalExpression, scope: Scope): Value => {
  const value = evaluateExpression(left, scope)
  const isDecided =
    operator === "&&" ? !value : operator === "||" ? Boolean(value) : value !== null && value !== undefined
  return isDecided ? value : evaluateExpression(right, scope)
}

const evaluateUnary = ({ operator, argument }: UnaryExpression, scope: Scope): Value => {
  if (operator === "typeof" && argument.type === "Identifier" && !scope.has(argument.name)) return "undefined"
  const value = evaluateExpression(argument, scope)
  if (operator === "typeof") return typeofValue(value)
  return operator === "!" ? !value : applyUnaryOperator(operator, value)
}

const evaluateMember = (node: MemberExpression, scope: Scope): Value => {
  const holder = evaluateExpression(node.object, scope)
  if (holder === skipped || (node.optional && (holder === null || holder === undefined))) return skipped
  const key = keyOf(node, scope)
  try {
    return readMember(holder, key)
  } catch (error) {
    throw locate(error, hasMembers(holder, key) ? node.property : node.object)
  }
}

const spreadFields = (value: Value): Readonly<Record<string, Value>> => {
  if (value === null || value === undefined || value instanceof SandboxValue) return {}
  if (isData(value)) return value
  throw invalidData("Object spread requires a data object in RivuZidi.")
}

const fieldKey = ({ key, computed, kind }: Property, scope: Scope): string | number => {
  if (kind !== "init") throw new InterpreterRuntimeError("Only init object properties are supported.")
  const name = !computed && key.type === "Identifier" ? key.name : toPropertyKey(evaluateExpression(key, scope))
  requireAllowed(String(name))
  return name
}

const evaluateObject = ({ properties }: ObjectExpression, scope: Scope): Value => {
  const data = emptyData()
  for (const property of properties) {
    if (property.type === "SpreadElement") {
      const fields = spreadFields(evaluateExpression(property.argument, scope))
      for (const key of Object.keys(fields)) data[key] = fields[key]
      continue
    }
    const key = fieldKey(property, scope)
    data[key] = evaluateExpression(property.value, scope)
  }
  return data
}

const evaluateTemplate = ({ quasis, expressions: parts }: TemplateLiteral, scope: Scope): Value =>
  quasis
    .map(({ value }, index) => {
      const part = parts[index]
      const text = value.cooked ?? ""
      return part ? text + coerceToString(boundedData(evaluateExpression(part, scope), "Template interpolation")) : text
    })
    .join("")

export const expressions: Expressions = {
  Literal: ({ value, regex }) => {
    if (regex) return constructRegExp([regex.pattern, regex.flags])
    if (typeof value === "bigint") throw invalidData("Literal must contain data only.")
    return value as Value
  },
  Identifier: ({ name }, scope) => scope.get(name),
  BinaryExpression: ({ operator, left, right }, scope) => {
    if (left.type === "PrivateIdentifier") throw new InterpreterRuntimeError("Private names are not supported.")
    const [one, other] = [evaluateExpression(left, scope), evaluateExpression(right, scope)]
    return operator === "instanceof" ? instanceofValue(one, other) : applyBinaryOperator(operator, one, other)
  },
  LogicalExpression: evaluateLogical,
  UnaryExpression: evaluateUnary,
  ConditionalExpression: ({ test, consequent, alternate }, scope) =>
    evaluateExpression(evaluateExpression(test, scope) ? consequent : alternate, scope),
  AssignmentExpression: evaluateAssignment,
  UpdateExpression: evaluateUpdate,
  MemberExpression: evaluateMember,
  CallExpression: evaluateCall,
  NewExpression: evaluateNew,
  ArrowFunctionExpression: createFunction,
  FunctionExpression: createFunction,
  ChainExpression: ({ expression }, scope) => {
    const value = evaluateExpression(expression, scope)
    return value === skipped ? undefined : value
  },
  ObjectExpression: evaluateObject,
  ArrayExpression: ({ elements }, scope) => evaluateItems(elements, scope, "Array spread requires"),
  TemplateLiteral: evaluateTemplate,
  AwaitExpression: ({ argument }, scope) => {
    const value = evaluateExpression(argument, scope)
    return value instanceof ScriptPromise ? scope.run.tools.settle(value) : value
  },
}
