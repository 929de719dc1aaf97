/** What a message of the socket means for the answer that it belongs to. */
import { Predicate } from "effect"
import { recordIn } from "../../../foundation/network/readObject.ts"

type Fields = Readonly<Record<string, unknown>>

/** An error that would have been an HTTP answer of its own. */
export interface Refusal {
  readonly status: number
  readonly headers: Readonly<Record<string, string>>
  readonly body: string
  readonly message: string
}

const CONNECTION_LIMIT_REACHED_CODE = "websocket_connection_limit_reached"

const fieldsOf = (value: unknown): Fields => (Predicate.isObject(value) ? (value as Fields) : {})

/** A header that can't be one would make the whole answer fail. */
const isHeader = ([name, value]: readonly [string, unknown]) =>
  ["string", "number", "boolean"].includes(typeof value) && /^[\w-]+$/.test(name) && /^[ -~]*$/.test(String(value))

const parseWrappedError = (event: Fields, body: string): Refusal | undefined => {
  const status = [event["status"], event["status_code"]].find((value) => typeof value === "number")
  if (status === undefined || (status >= 200 && status < 300)) return undefined
  const headers = Object.entries(fieldsOf(event["headers"])).filter(isHeader)
  const { message } = fieldsOf(event["error"])
  return {
    status,
    headers: Object.fromEntries(headers.map(([name, value]) => [name.toLowerCase(), String(value)])),
    body,
    message: typeof message === "string" ? message : String(status),
  }
}

export type ResponseEvent =
  | { readonly is: "part" }
  /** The answer is complete, or the model has stopped early. */
  | { readonly is: "end"; readonly isComplete: boolean }
  | { readonly is: "refusal"; readonly refusal: Refusal }
  /** The server gives this connection up. */
  | { readonly is: "limit"; readonly message: string }

export const readEvent = (text: string): ResponseEvent => {
  const event = recordIn(text) ?? {}
  switch (event["type"]) {
    case "response.completed":
    case "response.done":
      return { is: "end", isComplete: true }
    case "response.failed":
    case "response.incomplete":
      return { is: "end", isComplete: false }
    case "error": {
      const { code, message } = fieldsOf(event["error"])
      if (code === CONNECTION_LIMIT_REACHED_CODE)
        return { is: "limit", message: typeof message === "string" ? message : code }
      const refusal = parseWrappedError(event, text)
      return refusal ? { is: "refusal", refusal } : { is: "end", isComplete: false }
    }
    default:
      return { is: "part" }
  }
}
