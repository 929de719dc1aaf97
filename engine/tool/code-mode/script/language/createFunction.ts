import type {
  ArrowFunctionExpression,
  AnonymousFunctionDeclaration,
  FunctionDeclaration,
  FunctionExpression,
} from "acorn"
import { unsupportedSyntax } from "../value/errors.ts"
import { type Args, ScriptFunction, type Value } from "../value/Value.ts"
import { evaluateExpression, evaluateStatement } from "./evaluate.ts"
import { collectPatternNames, declareList } from "./patterns.ts"
import type { Scope } from "./Scope.ts"

type FunctionNode = FunctionDeclaration | AnonymousFunctionDeclaration | FunctionExpression | ArrowFunctionExpression

/** An `async` function runs like any other: its `await` waits there. */
export const createFunction = (node: FunctionNode, scope: Scope): ScriptFunction => {
  const { params, body } = node
  if (node.generator) throw unsupportedSyntax("Generator functions are not supported in RivuZidi.", node)
  const names = params.flatMap(collectPatternNames)
  return new ScriptFunction((args: Args): Value => {
    const inside = scope.inner()
    inside.announce(names)
    declareList(params, args, true, inside)
    if (body.type !== "BlockStatement") return evaluateExpression(body, inside)
    const completion = evaluateStatement(body, inside)
    return completion?.type === "return" ? completion.value : undefined
  })
}
