/** Turns whatever was thrown into something that can be logged, shown or sent. Nothing here fails. */
import { Predicate } from "effect"
import { causes } from "./causes.ts"

/** A field that can't even be read counts as absent. */
const read = (value: object, field: string): unknown => {
  try {
    return (value as Readonly<Record<string, unknown>>)[field]
  } catch {
    return undefined
  }
}

/** The text in a field, which may hold anything. */
const textIn = (value: unknown, field: string): string => {
  const text = Predicate.isObject(value) && read(value, field)
  return typeof text === "string" ? text : ""
}

const plainObject = "[object Object]"

/** The text form, also of what has none. */
export const asText = (value: unknown): string => {
  try {
    return String(value)
  } catch {
    return plainObject
  }
}

const constructorName = (value: object): string => {
  const made = read(value, "constructor")
  return typeof made === "function" && typeof made.name === "string" ? made.name : ""
}

/** What is left to say of an object that prints as nothing: its class and the names of its fields. */
const summary = (value: object): string => {
  const text = asText(value)
  if (text && text !== plainObject) return text
  const name = constructorName(value)
  const prefix = name && name !== "Object" ? name : "Error"
  const fields = Object.getOwnPropertyNames(value)
  return fields.length === 0 ? `${prefix} (no message)` : `${prefix} { ${fields.join(", ")} }`
}

const formatObject = (value: object): string => {
  try {
    const json = JSON.stringify(value, null, 2)
    return json === "{}" ? summary(value) : (json ?? summary(value))
  } catch {
    return "Unexpected error (unserializable)"
  }
}

/** Everything there is to say, for logs. */
export const errorFormat = (value: unknown): string => {
  if (value instanceof Error) return textIn(value, "stack") || `${textIn(value, "name")}: ${textIn(value, "message")}`
  return typeof value === "object" && value !== null ? formatObject(value) : asText(value)
}

/** The same with what led to it: for a request that failed, only the cause tells why. */
export const errorWithCauses = (value: unknown): string =>
  [...causes(value)].map(errorFormat).join("\ncaused by: ") || errorFormat(value)

/** One short text for people, never empty. */
export const errorMessage = (value: unknown): string => {
  const text = () => (asText(value) === plainObject ? "" : asText(value))
  return (
    textIn(value, "message") ||
    (value instanceof Error && textIn(value, "name")) ||
    (Predicate.isObject(value) && textIn(read(value, "data"), "message")) ||
    text() ||
    errorFormat(value) ||
    "unknown error"
  )
}

export interface ErrorData {
  readonly type: string
  readonly message: string
  readonly formatted: string
  readonly stack?: string
  readonly cause?: string
  readonly [field: string]: unknown
}

const fieldOf = (value: unknown) => {
  if (typeof value === "string" || typeof value === "number" || typeof value === "boolean") return value
  return value instanceof Error ? textIn(value, "message") : asText(value)
}

const fieldsOf = (value: object): Readonly<Record<string, unknown>> =>
  Object.fromEntries(
    Object.getOwnPropertyNames(value)
      .map((name) => [name, read(value, name)] as const)
      .filter(([, field]) => field !== undefined)
      .map(([name, field]) => [name, fieldOf(field)]),
  )

/** A record that can be sent as JSON. */
export const errorData = (value: unknown): ErrorData => {
  const common = { message: errorMessage(value), formatted: errorFormat(value) }
  if (value instanceof Error) {
    const [stack, cause] = [textIn(value, "stack"), read(value, "cause")]
    return {
      type: textIn(value, "name"),
      ...common,
      ...(stack && { stack }),
      ...(cause !== undefined && { cause: errorFormat(cause) }),
    }
  }
  if (!Predicate.isObject(value)) return { type: typeof value, ...common }
  const fields = fieldsOf(value)
  return {
    ...fields,
    type: typeof fields["type"] === "string" ? fields["type"] : constructorName(value),
    message: typeof fields["message"] === "string" ? fields["message"] : common.message,
    formatted: common.formatted,
  }
}
