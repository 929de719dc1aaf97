import { parse, type Program } from "acorn"
import { stripTypeScriptTypes } from "node:module"
import { InterpreterRuntimeError, tooDeep } from "./value/errors.ts"

/** In a function, a script may return and wait. */
const inFunction = (code: string) => `async function __rivuzidi__() {\n${code}\n}`

/** Only the first line of the stack tells where it was. The script begins on the second line of what was parsed. */
const placeOf = ({ stack = "" }: SyntaxError): string => {
  const line = /^:(\d+)\n/.exec(stack)?.[1]
  return line ? ` (line ${Number(line) - 1})` : ""
}

const withoutTypes = (code: string): string => {
  try {
    return stripTypeScriptTypes(code)
  } catch (error) {
    // Node takes it for a mistake of its own when its parser runs out of room.
    if (!(error instanceof SyntaxError)) throw new InterpreterRuntimeError(tooDeep)
    throw new InterpreterRuntimeError(`Failed to parse TypeScript: ${error.message}${placeOf(error)}`, {
      kind: "ParseError",
    })
  }
}

export const parseProgram = (code: string): Program => {
  const text = withoutTypes(inFunction(code))
  return parse(text.slice(text.indexOf("\n") + 1, text.lastIndexOf("}")), {
    ecmaVersion: "latest",
    sourceType: "script",
    allowReturnOutsideFunction: true,
    allowAwaitOutsideFunction: true,
    locations: true,
  })
}
