/** What the protocols of all providers need. `route` is always the name that people know a route by: "OpenAI Chat". */
import { Effect } from "effect"
import type { ContentPart, TextPart, ToolResultPart } from "./Content.ts"
import { Message } from "./Message.ts"
import { eventError, invalidRequest, unsupportedContent } from "./protocolErrors.ts"
import type { ToolChoice } from "./Tool.ts"

export * from "./media.ts"
export * from "./protocolErrors.ts"
export { isRecord, JsonObject } from "./Options.ts"

export const decodeJson = (text: string): unknown => JSON.parse(text)

/** Providers refuse a request for half a character, as it stands where a text was cut by its length. */
const withWholeCharacters = (_: string, value: unknown) => (typeof value === "string" ? value.toWellFormed() : value)

/** JSON has no word for an absent value but null. */
export const encodeJson = (value: unknown): string => JSON.stringify(value, withWholeCharacters) ?? "null"

export const parseJson = (route: string, text: string, message: string) =>
  Effect.try({ try: () => decodeJson(text), catch: () => eventError(route, message, text) })

const isPlain = (value: object) => {
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

/** `within` are the values that hold this one, none of which it may hold in turn. */
const isJsonWithin = (value: unknown, within: ReadonlyArray<unknown>): boolean => {
  if (value === null || typeof value === "string" || typeof value === "boolean") return true
  if (typeof value === "number") return Number.isFinite(value)
  if (typeof value !== "object" || within.includes(value)) return false
  const inner = [...within, value]
  return (Array.isArray(value) || isPlain(value)) && Object.values(value).every((one) => isJsonWithin(one, inner))
}

export const isJson = (value: unknown): boolean => isJsonWithin(value, [])

/** For protocols whose tool results are texts. */
export const toolResultText = ({ result: { type, value } }: ToolResultPart): string => {
  if (type === "text") return String(value)
  const isText = type === "error" && !(typeof value === "object" && value !== null && isJson(value))
  return isText ? String(value) : encodeJson(value)
}

export const errorText = (error: unknown): string => {
  if (error instanceof Error) return error.message
  return typeof error === "object" && error !== null ? "Unknown stream error" : String(error)
}

export const supportsContent = <Type extends ContentPart["type"]>(
  part: ContentPart,
  types: ReadonlyArray<Type>,
): part is Extract<ContentPart, { readonly type: Type }> => (types as ReadonlyArray<string>).includes(part.type)

export const joinText = (parts: ReadonlyArray<{ readonly text: string }>): string =>
  parts.map(({ text }) => text).join("\n")

/** The parts of a message that tells the model something new within the conversation. */
export const systemUpdateText = Effect.fn("ProviderShared.systemUpdateText")(function* (
  route: string,
  { content }: Message,
) {
  const texts = content.filter((part) => supportsContent(part, ["text"]))
  return texts.length < content.length ? yield* unsupportedContent(route, "system", ["text"]) : texts
})

/** For protocols that know no system messages within the conversation. */
export const wrappedSystemUpdate = Effect.fn("ProviderShared.wrappedSystemUpdate")(function* (
  route: string,
  message: Message,
) {
  const parts = yield* systemUpdateText(route, message)
  const text = `<system-update>\n${joinText(parts)}\n</system-update>`
  const cache = parts.at(-1)?.cache
  return { ...Message.text(text), ...(cache && { cache }) } satisfies TextPart
})

interface ToolChoiceHandlers<A> {
  readonly auto: () => A
  readonly none: () => A
  readonly required: () => A
  readonly tool: (name: string) => A
}

export const matchToolChoice = Effect.fnUntraced(function* <A>(
  route: string,
  { type, name }: ToolChoice,
  handlers: ToolChoiceHandlers<A>,
) {
  if (type !== "tool") return handlers[type]()
  return name ? handlers.tool(name) : yield* invalidRequest(`${route} tool choice needs the name of a tool`)
})

type Count = number | undefined

export const sumTokens = (...counts: ReadonlyArray<Count>): Count =>
  counts.reduce((sum, count) => (count === undefined ? sum : (sum ?? 0) + count), undefined)

/** Providers that count a part twice don't bring it below nothing. */
export const subtractTokens = (total: Count, part: Count): Count =>
  total === undefined ? undefined : Math.max(0, total - (part ?? 0))

export const totalTokens = (input: Count, output: Count, reported: Count): Count => reported ?? sumTokens(input, output)
