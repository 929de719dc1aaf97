/** A failure that a provider reports after its answer has begun. */
import { isContextOverflow } from "../isContextOverflow.ts"
import { type EventOf, LLMEvent } from "../LLMEvent.ts"
import { isRecord } from "../Options.ts"

/** What passes when somebody asks again. */
const passing = /overload|server_error|internal|unavailable|timeout|rate.?limit|throttl|try again|^(?:429|5\d\d)$/i

/** Providers send a text, or a record with the text and some kind of code. */
export const reportedFailure = (error: unknown): EventOf<"providerError"> => {
  const told = isRecord(error) ? error : { message: error }
  const message = typeof told["message"] === "string" && told["message"] ? told["message"] : JSON.stringify(error)
  const kinds = [told["code"], told["type"], told["status"], message].filter((one) => one != null).map(String)
  return LLMEvent.providerError({
    message,
    ...(kinds.some(isContextOverflow) && { classification: "context-overflow" as const }),
    retryable: kinds.some((kind) => passing.test(kind)),
  })
}
