/*
 * Builds the global functions that turn one value into another, such as `Number` and `encodeURI`,
 * as Converter objects. Their input passes a check before the host's or the interpreter's
 * conversion sees it, and some carry static members as well.
 */
import { coerceToNumber, coerceToString } from "../value/coerce.ts"
import { boundedData } from "../value/copy.ts"
import { InterpreterRuntimeError } from "../value/errors.ts"
import { type Args, Converter, type Value } from "../value/Value.ts"
import { numberStatics, parseInteger } from "./numbers.ts"
import { stringStatics } from "./strings.ts"
import { uriArgument } from "./urls.ts"

/**
 * Only the first argument is used, so the index that `map` also passes to a callback changes
 * nothing.
 */
const converting = (name: string, convert: (value: Value) => Value) => (args: Args) =>
  convert(boundedData(args[0], `${name} input`))

const uriFunction = (name: string, run: (text: string) => string) => {
  const convert = ([value]: Args) => {
    // Stays outside the try, so that a refused argument isn't reported as malformed URI data.
    const text = uriArgument(value, `${name} input`)
    try {
      return run(text)
    } catch (error) {
      // The host throws on input such as a lone "%" in decodeURI. Its error is replaced by one of
      // the interpreter's that keeps the name URIError.
      throw new InterpreterRuntimeError(`${name} received malformed URI data: ${(error as Error).message}`, {
        name: "URIError",
      })
    }
  }
  return new Converter(name, convert)
}

/** The functions that turn a value into another, and are taken as callbacks. */
export const converters: ReadonlyArray<Converter> = [
  new Converter("Number", converting("Number", coerceToNumber), numberStatics),
  new Converter("String", converting("String", coerceToString), stringStatics),
  new Converter("Boolean", converting("Boolean", Boolean)),
  new Converter("parseInt", (args) => parseInteger("parseInt")([boundedData(args[0], "parseInt input"), args[1]])),
  new Converter(
    "parseFloat",
    converting("parseFloat", (text) => parseFloat(coerceToString(text))),
  ),
  uriFunction("encodeURI", encodeURI),
  uriFunction("encodeURIComponent", encodeURIComponent),
  uriFunction("decodeURI", decodeURI),
  uriFunction("decodeURIComponent", decodeURIComponent),
]
