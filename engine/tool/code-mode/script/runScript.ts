import type { Program, Statement } from "acorn"
import { MAX_MESSAGE_BYTES } from "../limits.ts"
import type { Start, ToEngine } from "../messages.ts"
import { cutText } from "./cutText.ts"
import type { Run } from "./language/evaluate.ts"
import { expressions } from "./language/expressions.ts"
import { Scope } from "./language/Scope.ts"
import { evaluateBody, statements } from "./language/statements.ts"
import { globals } from "./library/globals.ts"
import type { Link } from "./Link.ts"
import { createLog } from "./log.ts"
import { parseProgram } from "./parseProgram.ts"
import { ToolCalls } from "./ToolCalls.ts"
import { copyIn, copyOut } from "./value/copy.ts"
import { normalizeError } from "./value/normalizeError.ts"
import { ScriptPromise, type Value } from "./value/Value.ts"

/** A script that returns nothing gives the value of its last expression. */
const runProgram = ({ body }: Program, tools: ToolCalls, log: (line: string) => void): Value => {
  const run: Run = { expressions, statements, tools, lastValue: undefined }
  const { keys, settle, observe, race } = tools
  const names = globals({ keys, settle, observe, race, log })
  const outermost = new Scope(run)
  for (const [name, value] of Object.entries(names)) outermost.declare(name, value, false)
  const completion = evaluateBody(body as Array<Statement>, outermost.inner())
  const result = completion?.type === "return" ? completion.value : run.lastValue
  const value = result instanceof ScriptPromise ? settle(result) : result
  tools.finish()
  return value
}

/** What doesn't fit into the output stays here: the engine would have to read it. */
const valueMessage = (result: Value, most: number): ToEngine => {
  const value = copyOut(copyIn(result, "Execution result"), true)
  const text = JSON.stringify(value)
  const bytes = Buffer.byteLength(text)
  if (bytes <= most) return { type: "value", value, bytes, isCut: false }
  const note = `[result truncated: ${bytes} bytes exceeds the ${most}-byte output limit; return a smaller value]`
  return { type: "value", value: `${cutText(text, most)} ${note}`, bytes: most, isCut: true }
}

const errorMessage = (error: unknown): ToEngine => {
  const diagnostic = normalizeError(error)
  const message = cutText(diagnostic.message, MAX_MESSAGE_BYTES)
  return { type: "error", error: { ...diagnostic, message } }
}

/** Tells the engine how the script ended; nothing that a script does makes this fail. */
export const runScript = (start: Start, link: Link): void => {
  const { maxOutputBytes } = start.limits
  const log = createLog(link, maxOutputBytes)
  const end = (): ToEngine => {
    try {
      const value = runProgram(parseProgram(start.code), new ToolCalls(link, start), log.write)
      return valueMessage(value, maxOutputBytes)
    } catch (error) {
      return errorMessage(error)
    }
  }
  const message = end()
  log.end()
  link.tell(message)
}
