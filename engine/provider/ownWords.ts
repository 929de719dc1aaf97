import { readObject } from "../foundation/network/readObject.ts"

/** In a sentence, no brackets tell where the request ends, but Pydantic's next words do. */
const repeatedInText =
  /(?:, ?["']input["']: ?|, input_value=|\{[^{}]*["']messages["']: ?\[).*?(?='loc': \(|, input_type=|$)/gs

/** Pydantic tells with each fault the input that it has read there. Others repeat the request under a name of their own. */
const ownValue = (name: string, value: any): unknown => {
  if (name === "input" || (value?.model && value.messages)) return undefined
  return typeof value === "string" ? ownWords(value) : value
}

/** What a service says of a request, without what it repeats of it: there, each field is named and any word may stand. */
export const ownWords = (answer: string): string => {
  const document = readObject(answer)
  if (!document) return answer.replaceAll(repeatedInText, "")
  const own = JSON.stringify(document, ownValue) ?? ""
  return own === JSON.stringify(document) ? answer : own
}
