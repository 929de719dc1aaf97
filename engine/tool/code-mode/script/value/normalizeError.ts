import type { Node } from "acorn"
import type { Diagnostic } from "../../messages.ts"
import { copyIn, copyOut } from "./copy.ts"
import { InterpreterRuntimeError, ProgramThrow, tooDeep, ToolRuntimeError } from "./errors.ts"
import { referenceIn } from "./references.ts"
import { isData, type Value } from "./Value.ts"

const locationOf = ({ loc }: Node) => loc && { line: loc.start.line, column: loc.start.column + 1 }

const asJson = (value: Value) => {
  try {
    return JSON.stringify(copyOut(copyIn(value, "Thrown value"))) ?? String(value)
  } catch {
    return "[object Object]"
  }
}

const thrownText = (value: Value): string => {
  if (referenceIn(value, () => true)) return "a non-data value"
  if (typeof value === "string") return value
  if (isData(value) && typeof value["message"] === "string") return value["message"]
  return asJson(value)
}

const ofInterpreter = ({ kind, message, node, suggestions }: InterpreterRuntimeError): Diagnostic => {
  const location = node && locationOf(node)
  return {
    kind,
    message: location ? `${message} (line ${location.line}, column ${location.column})` : message,
    ...(location && { location }),
    ...(suggestions.length > 0 && { suggestions }),
  }
}

/** Whatever ended a script, as the model reads it. */
export const normalizeError = (error: unknown): Diagnostic => {
  if (error instanceof InterpreterRuntimeError) return ofInterpreter(error)
  if (error instanceof ToolRuntimeError) {
    const { kind, message, suggestions } = error
    return { kind, message, ...(suggestions.length > 0 && { suggestions }) }
  }
  if (error instanceof ProgramThrow)
    return { kind: "ExecutionFailure", message: `Uncaught: ${thrownText(error.value)}` }
  if (error instanceof RangeError && /call stack|recursion/i.test(error.message))
    return { kind: "ExecutionFailure", message: tooDeep }
  if (error instanceof Error) {
    const kind = error.name === "SyntaxError" ? "ParseError" : "ExecutionFailure"
    return { kind, message: error.message }
  }
  return { kind: "ExecutionFailure", message: String(error) }
}
