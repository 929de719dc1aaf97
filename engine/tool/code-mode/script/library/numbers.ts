/*
 * Gives numbers their methods and supplies the members of Number and Math. Arguments are checked
 * for their type before the host's function gets them, so a wrong one fails with a message that
 * names the function. Constants are taken from the host objects and lie in the same tables as the
 * functions.
 */
import { coerceToString } from "../value/coerce.ts"
import { InterpreterRuntimeError } from "../value/errors.ts"
import type { Args, Members, Value } from "../value/Value.ts"
import { constantsOf, type Methods, methodOf } from "./members.ts"

type Format = "toFixed" | "toExponential" | "toPrecision" | "toString"

const format =
  (name: Format) =>
  (value: number, [digits]: Args): Value => {
    if (digits !== undefined && typeof digits !== "number")
      throw new InterpreterRuntimeError(`Number.${name} expects a number argument.`)
    // The condition is negated so that NaN, for which both comparisons are false, is refused too.
    // A radix of 36.5 passes, and the host cuts it to 36.
    if (name === "toString" && digits !== undefined && !(digits >= 2 && digits < 37))
      throw new InterpreterRuntimeError("Number.toString radix must be between 2 and 36.")
    // With digits undefined the host uses its default, such as radix 10 for toString.
    return value[name](digits)
  }

const methods: Methods<number> = {
  toFixed: format("toFixed"),
  toExponential: format("toExponential"),
  toPrecision: format("toPrecision"),
  toString: format("toString"),
}

export const numberMember = (value: number, key: string | number): Value => methodOf(methods, value, key)

/**
 * The name is a parameter because it appears in the error for a wrong radix.
 */
export const parseInteger =
  (name: string) =>
  ([text, radix]: Args): number => {
    if (radix !== undefined && typeof radix !== "number")
      throw new InterpreterRuntimeError(`${name} expects a numeric radix.`)
    // An undefined radix lets the host look at the prefix: "0x1f" gives 31.
    return parseInt(coerceToString(text), radix)
  }

export const numberStatics: Members = {
  ...constantsOf(Number),
  // These four tests convert nothing, so the text "5" is not an integer.
  isInteger: ([value]) => Number.isInteger(value),
  isFinite: ([value]) => Number.isFinite(value),
  isNaN: ([value]) => Number.isNaN(value),
  isSafeInteger: ([value]) => Number.isSafeInteger(value),
  parseInt: parseInteger("Number.parseInt"),
  parseFloat: ([text]) => parseFloat(coerceToString(text)),
}

/**
 * An explicit undefined throws here, whereas an argument that is left out passes and becomes NaN
 * in the callers that need one.
 */
const requireNumbers = (name: string, args: Args): ReadonlyArray<number> => {
  if (args.some((value) => typeof value !== "number"))
    throw new InterpreterRuntimeError(`Math.${name} expects number arguments.`)
  return args as ReadonlyArray<number>
}

const names = ["abs", "floor", "ceil", "round", "trunc", "sign", "sqrt", "cbrt", "log", "log2", "log10", "exp"] as const

export const mathMembers: Members = {
  ...constantsOf(Math),
  ...Object.fromEntries(names.map((name) => [name, (args: Args) => Math[name](requireNumbers(name, args)[0] ?? NaN)])),
  // A call of the host's own can't take as many numbers as a list holds.
  max: (args) => requireNumbers("max", args).reduce((one, other) => Math.max(one, other), -Infinity),
  // Starts from Infinity, which is also the result without arguments; a NaN stays to the end.
  min: (args) => requireNumbers("min", args).reduce((one, other) => Math.min(one, other), Infinity),
  hypot: (args) => Math.hypot(...requireNumbers("hypot", args)),
  pow: (args) => {
    const [base = NaN, exponent = NaN] = requireNumbers("pow", args)
    return base ** exponent
  },
}
