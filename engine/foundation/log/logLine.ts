/** The form of a line in the engine's log: pairs such as `level=INFO`, separated by single spaces. */
import { Array, Cause, type Logger, Predicate, References } from "effect"
import { randomUUID } from "node:crypto"
import { asText } from "../error/errorFormat.ts"
import { withoutSecretFields, withoutSecrets } from "./secrets.ts"

/** Tells the lines of this process from those of others that write to the same file. */
export const runID = randomUUID().slice(0, 8)

type Pair = readonly [key: string, value: unknown]

const isPlainObject = (value: unknown): value is Readonly<Record<string, unknown>> =>
  Predicate.isObject(value) && [Object.prototype, null].includes(Object.getPrototypeOf(value))

const asJson = (value: unknown) => {
  try {
    return JSON.stringify(value, withoutSecretFields) ?? asText(value)
  } catch {
    return asText(value)
  }
}

const inWords = (value: unknown): string => {
  if (typeof value === "string") return value
  if (value instanceof Error) return value.stack ?? asText(value)
  return Predicate.isObjectOrArray(value) ? asJson(value) : asText(value)
}

const quoted = (text: string) => (/^[^\s"=]+$/.test(text) ? text : JSON.stringify(text))

const write = ([key, value]: Pair) =>
  `${key.replace(/[\s="]/g, "_")}=${quoted(inWords(withoutSecretFields(key, value)))}`

const partsOf = (message: unknown): ReadonlyArray<Pair> =>
  Array.ensure(message).flatMap((part): ReadonlyArray<Pair> =>
    isPlainObject(part) ? Object.entries(part) : [["message", part]],
  )

export const logLine = (
  { cause, date, fiber, logLevel, message }: Logger.Options<unknown>,
  run: string = runID,
): string => {
  const pairs: ReadonlyArray<Pair> = [
    ["timestamp", date.toISOString()],
    ["level", logLevel.toUpperCase()],
    ["run", run],
    ...partsOf(message),
    ...(cause.reasons.length > 0 ? [["cause", Cause.pretty(cause)] as const] : []),
    ...fiber.getRef(References.CurrentLogSpans).map(([span, start]) => [span, `${date.getTime() - start}ms`] as const),
    ...Object.entries(fiber.getRef(References.CurrentLogAnnotations)),
  ]
  return withoutSecrets(pairs.map(write).join(" "))
}
