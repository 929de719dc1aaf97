import {
  type CallManner,
  type ClientSettings,
  defaultBaseUrl,
  headersOf,
  type ResponseStyle,
} from "./ClientSettings.ts"
import { type Operation, requestOf } from "./Operation.ts"
import { patientFetch } from "./patientFetch.ts"

export interface CallOptions<Style extends ResponseStyle = ResponseStyle> extends CallManner<Style> {
  readonly signal?: AbortSignal
  readonly headers?: Readonly<Record<string, string>>
}

export type CallResult<Output> = { readonly request: Request; readonly response: Response } & (
  | { readonly data: Output; readonly error?: undefined }
  | { readonly data?: undefined; readonly error: EngineError }
)

export type CallAnswer<Style extends ResponseStyle, Output> = Style extends "data"
  ? Output | undefined
  : CallResult<Output>

const wrongPassword = "The engine wants its name and password in the header `authorization`"

/** The engine refused a request, or failed at it. */
export class EngineError extends Error {
  override readonly name = "EngineError"
  readonly status: number
  /** What the engine answered, decoded if it was JSON. */
  readonly body: unknown

  constructor(status: number, body: unknown) {
    super(messageIn(body) ?? (status === 401 ? wrongPassword : `The engine answered with status ${status}`))
    this.status = status
    this.body = body
  }
}

const messageIn = (body: unknown): string | undefined => {
  if (typeof body === "string") return body.trim().slice(0, 1000) || undefined
  const { message, data } = (body ?? {}) as { readonly message?: unknown; readonly data?: unknown }
  if (typeof message === "string" && message) return message
  return typeof data === "object" && data !== null ? messageIn(data) : undefined
}

export const callEngine = async <Output>(
  settings: ClientSettings,
  operation: Operation<any, Output>,
  input: Readonly<Record<string, unknown>> = {},
  options: CallOptions = {},
): Promise<CallAnswer<ResponseStyle, Output>> => {
  const manner: CallManner = { ...settings, ...options }
  const { signal, headers } = options
  const { url, method, body } = requestOf(settings.baseUrl ?? defaultBaseUrl, operation, input, manner)
  const all = headersOf(settings)
  for (const [name, value] of Object.entries(headers ?? {})) all.set(name, value)
  if (body !== undefined) all.set("content-type", "application/json")
  const request = new Request(url, {
    method,
    headers: all,
    ...(body !== undefined && { body }),
    ...(signal && { signal }),
  })
  const response = await (settings.fetch ?? patientFetch)(request)
  const text = await response.text()
  const content = text === "" ? {} : parsed(text)
  const wantsData = manner.responseStyle === "data"
  if (response.ok) return wantsData ? (content as Output) : { data: content as Output, request, response }
  const error = new EngineError(response.status, content)
  if (manner.throwOnError) throw error
  return wantsData ? undefined : { error, request, response }
}

/** Some answers are plain text. */
export const parsed = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}
