/*
 * Translates between JSON text and script values. Both directions pass through copyIn: stringify
 * copies before the host writes the text, and parse copies what the host has read.
 */
import { copyIn } from "../value/copy.ts"
import { InterpreterRuntimeError, unsupportedSyntax } from "../value/errors.ts"
import { type Args, type Members, ScriptFunction, type Value } from "../value/Value.ts"

const stringify = ([value, replacer, space]: Args): Value => {
  if (Array.isArray(replacer) || replacer instanceof ScriptFunction)
    throw unsupportedSyntax("JSON.stringify replacers are not supported in RivuZidi.")
  // An indentation of another type is ignored, while a list or function as replacer is refused
  // above.
  const indentation = typeof space === "number" || typeof space === "string" ? space : undefined
  return JSON.stringify(copyIn(value, "JSON.stringify value"), null, indentation)
}

const parse = ([text]: Args): Value => {
  // Nothing is converted: the number 5 throws, though the host would read it as "5".
  if (typeof text !== "string") throw new InterpreterRuntimeError("JSON.parse expects a string.")
  try {
    return copyIn(JSON.parse(text), "JSON.parse result")
  } catch (error) {
    throw new InterpreterRuntimeError(`JSON.parse received invalid JSON: ${(error as Error).message}`, {
      name: "SyntaxError",
    })
  }
}

export const jsonStatics: Members = { stringify, parse }
