/** How scripts fail. */
import type { Node } from "acorn"
import type { DiagnosticKind } from "../../messages.ts"
import type { Value } from "./Value.ts"

export interface FailureDetails {
  readonly kind?: DiagnosticKind
  /** By which a script recognises it. */
  readonly name?: string
  readonly suggestions?: ReadonlyArray<string>
  readonly node?: Node | undefined
}

export class InterpreterRuntimeError extends Error {
  readonly kind: DiagnosticKind
  readonly suggestions: ReadonlyArray<string>
  /** Where in the script it happened. */
  node: Node | undefined

  constructor(
    message: string,
    { kind = "ExecutionFailure", name = "Error", suggestions = [], node }: FailureDetails = {},
  ) {
    super(message)
    this.name = name
    this.kind = kind
    this.suggestions = suggestions
    this.node = node
  }
}

/** What a tool, or the way to it, has to say. It has no place in the script. */
export class ToolRuntimeError extends Error {
  readonly kind: DiagnosticKind
  readonly suggestions: ReadonlyArray<string>

  constructor(kind: DiagnosticKind, message: string, suggestions: ReadonlyArray<string> = []) {
    super(message)
    this.name = "ToolRuntimeError"
    this.kind = kind
    this.suggestions = suggestions
  }
}

/** The script's own `throw`. */
export class ProgramThrow {
  readonly value: Value

  constructor(value: Value) {
    this.value = value
  }
}

/** The innermost place counts. */
export const locate = (error: unknown, node: Node): unknown => {
  if (error instanceof InterpreterRuntimeError) error.node ??= node
  return error
}

export const typeError = (message: string) => new InterpreterRuntimeError(message, { name: "TypeError" })

export const tooDeep = "Execution exceeded the maximum nesting depth."

const supportedSyntaxMessage =
  "Supported: variables, functions, if, switch, loops, try/catch, destructuring, spread, template literals, optional chaining, await, and the built-ins named in the tool's description. Write classes as functions with plain objects, and call tools for everything else."

export const unsupportedSyntax = (message: string, node?: Node) =>
  new InterpreterRuntimeError(message, { kind: "UnsupportedSyntax", suggestions: [supportedSyntaxMessage], node })

export const invalidData = (message: string, node?: Node) =>
  new InterpreterRuntimeError(message, { kind: "InvalidDataValue", node })
