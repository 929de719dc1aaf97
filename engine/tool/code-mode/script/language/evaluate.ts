/** Walks the tree of a script. What each kind of node means stands in the tables of the language. */
import type { Expression, Node, Pattern, Statement, Super } from "acorn"
import { locate, unsupportedSyntax } from "../value/errors.ts"
import type { Args, ScriptPromise, Value } from "../value/Value.ts"
import type { Scope } from "./Scope.ts"

/** How a statement ended, if not by its end. */
export type Completion = { readonly type: "return"; readonly value: Value } | { readonly type: "break" | "continue" }

type Nodes<Kind extends Node, Result> = {
  readonly [Type in Kind["type"]]?: (node: Extract<Kind, { type: Type }>, scope: Scope) => Result
}

export type Expressions = Nodes<Expression, Value>
export type Statements = Nodes<Statement, Completion | undefined>

export interface Tools {
  /** Begins at once, and gives a promise. */
  readonly call: (path: ReadonlyArray<string>, args: Args) => ScriptPromise
  /** The names under a namespace. */
  readonly keys: (path: ReadonlyArray<string>) => ReadonlyArray<string>
  /** Waits for the promise's value, or fails as it does. */
  readonly settle: (promise: ScriptPromise) => Value
}

/** What a script keeps while it runs, besides its names. */
export interface Run {
  readonly expressions: Expressions
  readonly statements: Statements
  readonly tools: Tools
  /** Of the expression that was a statement of its own last: the result of a script that returns none. */
  lastValue: Value
}

const inTable = <Result>(table: object, node: Node, scope: Scope): Result => {
  const meaning = (table as Record<string, ((node: Node, scope: Scope) => Result) | undefined>)[node.type]
  if (!meaning) throw unsupportedSyntax(`${node.type} is not supported in RivuZidi.`, node)
  try {
    return meaning(node, scope)
  } catch (error) {
    throw locate(error, node)
  }
}

export const evaluateExpression = (node: Expression | Super | Pattern, scope: Scope): Value =>
  inTable(scope.run.expressions, node, scope)

export const evaluateStatement = (node: Statement, scope: Scope): Completion | undefined =>
  inTable(scope.run.statements, node, scope)
