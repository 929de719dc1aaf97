type JsonObject = Readonly<Record<string, unknown>>

const parsed = (text: string): unknown => {
  try {
    return JSON.parse(text) as unknown
  } catch {
    return undefined
  }
}

/** Some providers wrap their answer in a text once more. */
const readJson = (text: string): unknown => {
  const value = parsed(text)
  return typeof value === "string" ? parsed(value.trim()) : value
}

const innerJson = (text: string): unknown => {
  const start = text.indexOf("{")
  const end = text.lastIndexOf("}")
  return start >= 0 && end > start ? readJson(text.slice(start, end + 1)) : undefined
}

const isObject = (value: unknown): value is JsonObject =>
  typeof value === "object" && value !== null && !Array.isArray(value)

const textIn = (value: unknown) => (typeof value === "string" ? value : "")

const describe = (error: JsonObject) => {
  const type = textIn(error["type"])
  const message = textIn(error["message"])
  return type && message ? `${type}: ${message}` : message || type || textIn(error["code"])
}

/** The words for people in an error that holds a provider's answer. Any other message stays as it came. */
export const unwrapErrorMessage = (message: string): string => {
  const text = message.replace(/^Error:\s*/, "").trim()
  const whole = readJson(text)
  const body = whole === undefined ? innerJson(text) : whole
  if (!isObject(body)) return message
  const inner = isObject(body["error"]) ? describe(body["error"]) : ""
  return inner || textIn(body["message"]) || textIn(body["error"]) || message
}
