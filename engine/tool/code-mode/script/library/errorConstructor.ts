/*
 * Makes one constructor for each name in errorConstructors; a call turns its first argument into
 * text, or into an empty message if it is undefined.
 */
import { coerceToString } from "../value/coerce.ts"
import { createErrorValue, errorConstructors } from "../value/ErrorValue.ts"
import { ErrorConstructor } from "../value/Value.ts"

export const errors: ReadonlyArray<ErrorConstructor> = Array.from(
  errorConstructors,
  (name) =>
    new ErrorConstructor(name, ([message]) =>
      createErrorValue(name, message === undefined ? "" : coerceToString(message)),
    ),
)
