import { InterpreterRuntimeError } from "../value/errors.ts"
import type { Args } from "../value/Value.ts"

export type Expected = "string" | "number" | "optional string" | "optional number"

/** Nothing is converted in silence: a wrong argument is most likely a mistake, which the model can mend. */
export const requireArguments = (method: string, args: Args, expected: ReadonlyArray<Expected>): void => {
  for (const [index, kind] of expected.entries()) {
    const type = kind.replace("optional ", "")
    const isLeftOut = args[index] === undefined && type !== kind
    if (!isLeftOut && typeof args[index] !== type)
      throw new InterpreterRuntimeError(`${method} expects argument ${index + 1} to be a ${type}.`)
  }
}
