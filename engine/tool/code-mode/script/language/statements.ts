/*
 * Runs the statements of a program through a table of handlers keyed by the type of the syntax
 * node. A handler returns undefined when control just goes on, or a completion (break, continue or
 * return) that is handed outward until a statement consumes it. Failures travel as host exceptions
 * instead. Blocks, switches and catch clauses open an inner scope, and the functions declared in a
 * list of statements are bound before the first of them runs.
 */
import type { BlockStatement, Statement, SwitchCase, SwitchStatement, TryStatement, VariableDeclaration } from "acorn"
import { caughtErrorValue } from "../value/ErrorValue.ts"
import { invalidData, ProgramThrow } from "../value/errors.ts"
import { opaqueIn } from "../value/references.ts"
import type { Value } from "../value/Value.ts"
import { createFunction } from "./createFunction.ts"
import { type Completion, evaluateExpression, evaluateStatement, type Statements } from "./evaluate.ts"
import { loops } from "./loops.ts"
import { declarePattern } from "./patterns.ts"
import type { Scope } from "./Scope.ts"

/**
 * Looks at this list only; a function within a nested block is bound when that block runs. The
 * binding is mutable, so a program may assign to the name later.
 */
const hoistFunctions = (statements: ReadonlyArray<Statement>, scope: Scope) => {
  for (const statement of statements)
    if (statement.type === "FunctionDeclaration")
      scope.declare(statement.id.name, createFunction(statement, scope), true)
}

/** Up to the first that ends them all. */
const evaluateAll = (statements: ReadonlyArray<Statement>, scope: Scope): Completion | undefined => {
  for (const statement of statements) {
    const completion = evaluateStatement(statement, scope)
    if (completion) return completion
  }
  return undefined
}

/** The statements of a block, with the functions that are declared among them. */
export const evaluateBody = (statements: ReadonlyArray<Statement>, scope: Scope): Completion | undefined => {
  hoistFunctions(statements, scope)
  return evaluateAll(statements, scope)
}

const evaluateBlock = ({ body }: BlockStatement, scope: Scope) => evaluateBody(body, scope.inner())

/** Names hold from here on, and in this block only, however they are declared. */
const evaluateDeclaration = ({ declarations, kind }: VariableDeclaration, scope: Scope): undefined => {
  // Goes from left to right, and each initial value is evaluated before its name is declared, so
  // `let a = 1, b = a` works. Without an initial value the name holds undefined.
  for (const { id, init } of declarations)
    declarePattern(id, init ? evaluateExpression(init, scope) : undefined, kind !== "const", scope)
}

const requireComparable = (value: Value, message: string, node: SwitchCase["test"]) => {
  if (opaqueIn(value)) throw invalidData(message, node ?? undefined)
}

const evaluateSwitch = ({ discriminant, cases }: SwitchStatement, scope: Scope): Completion | undefined => {
  // All cases share one scope, so a function declared under any case can be called from each of
  // them, even if its own case is never entered.
  const inside = scope.inner()
  hoistFunctions(
    cases.flatMap(({ consequent }) => consequent),
    inside,
  )
  const sought = evaluateExpression(discriminant, inside)
  requireComparable(sought, "Switch discriminants must be data values in RivuZidi.", discriminant)
  // Tests run in order and stop at the first match, so later ones are not evaluated. The
  // comparison is strict: 1 doesn't match "1", and NaN matches nothing.
  const matches = ({ test }: SwitchCase) => {
    if (!test) return false
    const value = evaluateExpression(test, inside)
    requireComparable(value, "Switch case values must be data values in RivuZidi.", test)
    return value === sought
  }
  const match = cases.findIndex(matches)
  // The default counts only after every test has failed, wherever it stands. With the cases 1,
  // default, 2 and the value 3, `first` becomes 1, and the run begins at the default and falls
  // through into case 2.
  const first = match === -1 ? cases.findIndex(({ test }) => !test) : match
  if (first === -1) return undefined
  const completion = evaluateAll(
    cases.slice(first).flatMap(({ consequent }) => consequent),
    inside,
  )
  // A break ends here; a continue or return belongs to something further out and is passed on.
  return completion?.type === "break" ? undefined : completion
}

const evaluateCaught = ({ block, handler }: TryStatement, scope: Scope): Completion | undefined => {
  try {
    return evaluateStatement(block, scope)
  } catch (error) {
    if (!handler) throw error
    // The caught name gets a scope of its own around the handler's body. Being a block, the body
    // opens another one inside it.
    const inside = scope.inner()
    if (handler.param) declarePattern(handler.param, caughtErrorValue(error), true, inside)
    return evaluateStatement(handler.body, inside)
  }
}

const evaluateTry = (node: TryStatement, scope: Scope): Completion | undefined => {
  const { finalizer } = node
  if (!finalizer) return evaluateCaught(node, scope)
  // Both calls lie outside the try below, so a finalizer that fails isn't run a second time.
  const end = () => evaluateStatement(finalizer, scope)
  let completion: Completion | undefined
  try {
    completion = evaluateCaught(node, scope)
  } catch (error) {
    // An end that leaves the statement by itself takes the place of the failure.
    const left = end()
    if (left) return left
    throw error
  }
  // The finalizer's own completion wins: `try { return 1 } finally { return 2 }` returns 2. If it
  // ends normally, the 1 that was already computed is returned.
  return end() ?? completion
}

export const statements: Statements = {
  ...loops,
  ExpressionStatement: ({ expression }, scope) => {
    // Written once the expression is done, so the outermost expression statement has the last word
    // over those that ran in functions it called. Other statements leave the value alone.
    scope.run.lastValue = evaluateExpression(expression, scope)
    return undefined
  },
  VariableDeclaration: evaluateDeclaration,
  // Already bound by hoistFunctions when its list began.
  FunctionDeclaration: () => undefined,
  EmptyStatement: () => undefined,
  ReturnStatement: ({ argument }, scope) => ({
    type: "return",
    value: argument ? evaluateExpression(argument, scope) : undefined,
  }),
  BlockStatement: evaluateBlock,
  IfStatement: ({ test, consequent, alternate }, scope) => {
    const branch = evaluateExpression(test, scope) ? consequent : alternate
    return branch ? evaluateStatement(branch, scope) : undefined
  },
  SwitchStatement: evaluateSwitch,
  BreakStatement: () => ({ type: "break" }),
  ContinueStatement: () => ({ type: "continue" }),
  ThrowStatement: ({ argument }, scope) => {
    throw new ProgramThrow(evaluateExpression(argument, scope))
  },
  TryStatement: evaluateTry,
}
