import type { CallExpression, Expression, NewExpression, SpreadElement } from "acorn"
import { valueConstructors } from "../library/globals.ts"
import { createErrorValue, errorConstructors } from "../value/ErrorValue.ts"
import { InterpreterRuntimeError, unsupportedSyntax } from "../value/errors.ts"
import { coerceToString } from "../value/coerce.ts"
import { spreadItems } from "../value/spreadItems.ts"
import { type Args, Callable, ToolReference, type Value } from "../value/Value.ts"
import { evaluateExpression } from "./evaluate.ts"
import type { Scope } from "./Scope.ts"
import { skipped } from "./skipped.ts"

/** Elements of a list or of a call, with what is spread among them. */
export const evaluateItems = (
  nodes: ReadonlyArray<Expression | SpreadElement | null>,
  scope: Scope,
  place: string,
): Array<Value> => {
  const items: Array<Value> = []
  for (const node of nodes) {
    if (node?.type !== "SpreadElement") {
      items.push(node ? evaluateExpression(node, scope) : undefined)
      continue
    }
    const spread = spreadItems(evaluateExpression(node.argument, scope))
    if (!spread) throw new InterpreterRuntimeError(`${place} an array, string, Map, or Set in RivuZidi.`, { node })
    for (const item of spread) items.push(item)
  }
  return items
}

const evaluateArguments = (nodes: CallExpression["arguments"], scope: Scope): Args =>
  evaluateItems(nodes, scope, "Spread arguments require")

export const evaluateCall = (node: CallExpression, scope: Scope): Value => {
  const callee = evaluateExpression(node.callee, scope)
  if (callee === skipped || (node.optional && (callee === null || callee === undefined))) return skipped
  const args = evaluateArguments(node.arguments, scope)
  if (callee instanceof Callable) return callee.call(args)
  if (!(callee instanceof ToolReference))
    throw new InterpreterRuntimeError("Only tools are callable in RivuZidi.", { node: node.callee })
  if (callee.path.length === 0)
    throw new InterpreterRuntimeError("The tools root is not callable.", { node: node.callee })
  return scope.run.tools.call(callee.path, args)
}

/** The name decides, whatever a script has made of it. */
export const evaluateNew = (node: NewExpression, scope: Scope): Value => {
  const name = node.callee.type === "Identifier" ? node.callee.name : ""
  if (name === "Promise")
    throw unsupportedSyntax(
      "new Promise(...) is not supported in RivuZidi; tool calls already return promises - call the tool and await the result.",
    )
  if (errorConstructors.has(name)) {
    const [message] = evaluateArguments(node.arguments.slice(0, 1), scope)
    return createErrorValue(name, message === undefined ? "" : coerceToString(message))
  }
  const construct = Object.hasOwn(valueConstructors, name) ? valueConstructors[name] : undefined
  if (!construct) throw unsupportedSyntax("NewExpression is not supported in RivuZidi for this constructor.")
  return construct(evaluateArguments(node.arguments, scope))
}
