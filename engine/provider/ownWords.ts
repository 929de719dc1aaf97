import { readObject } from "../foundation/network/readObject.ts"

/** In a sentence: what Pydantic has read, up to its next words, or the beginning of a record that holds a conversation. */
const repeated =
  /(?:, ?["']input["']: ?|, input_value=).*?(?='loc': \(|, input_type=|$)|\{[^{}]*(?:\{[^{}]*\}[^{}]*){0,9}["']messages["']: ?\[/gs

/** Behind the last bracket of the record that begins here. If it was cut off, nobody knows what follows. */
const endOfRecord = (text: string, start: number): number => {
  let depth = 0
  let quote = ""
  for (let at = start; at < text.length; at++) {
    const sign = text.charAt(at)
    if (sign === "\\") at++
    else if (quote) quote = sign === quote ? "" : quote
    else if (sign === '"' || sign === "'") quote = sign
    else if (sign === "{") depth++
    else if (sign === "}" && --depth === 0) return at + 1
  }
  return text.length
}

const withoutRepeated = (text: string): string => {
  let own = ""
  let end = 0
  for (;;) {
    repeated.lastIndex = end
    const found = repeated.exec(text)
    if (!found) return own + text.slice(end)
    own += text.slice(end, found.index)
    end = found[0].startsWith("{") ? endOfRecord(text, found.index) : repeated.lastIndex
  }
}

/** Pydantic tells with each fault the input that it has read there. Others repeat the request under a name of their own. */
const ownValue = (name: string, value: any): unknown => {
  if (name === "input" || (value?.model && value.messages)) return undefined
  return typeof value === "string" ? ownWords(value) : value
}

/** What a service says of a request, without what it repeats of it: there, each field is named and any word may stand. */
export const ownWords = (answer: string): string => {
  const document = readObject(answer)
  if (!document) return withoutRepeated(answer)
  const own = JSON.stringify(document, ownValue) ?? ""
  return own === JSON.stringify(document) ? answer : own
}
