import type * as z from "zod"

type Envelope =
  | { readonly schemaVersion: 1; readonly ok: true; readonly data: unknown }
  | { readonly schemaVersion: 1; readonly ok: false; readonly error: { readonly code: string } }

/**
 * A question that a page may ask the main process, answered exactly once. Both ends read this one row: the bridge checks
 * what it sends and receives by it, and the main process what it accepts and answers.
 */
export interface Channel<
  Request extends z.ZodType = z.ZodType,
  Response extends z.ZodType<Envelope> = z.ZodType<Envelope>,
> {
  readonly name: `vantelo:${string}`
  readonly request: Request
  readonly response: Response
  /** The codes that this channel gives, out of all those that its area knows. */
  readonly errors: readonly ErrorCodeOf<Response>[]
}

type ErrorCodeOf<Response extends z.ZodType<Envelope>> = Extract<z.output<Response>, { ok: false }>["error"]["code"]

/** Most channels are never asked while a window is open, so a row names its records and makes none. */
export const channel = <Request extends z.ZodType, Response extends z.ZodType<Envelope>>(
  name: Channel["name"],
  request: () => Request,
  response: () => Response,
  errors: readonly ErrorCodeOf<Response>[],
): Channel<Request, Response> => ({
  name,
  get request() {
    return request()
  },
  get response() {
    return response()
  },
  errors,
})

/** For channels that answer alike: their rows name only what each of them is asked. */
export const channelsWith =
  <Response extends z.ZodType<Envelope>>(response: () => Response, errors: readonly ErrorCodeOf<Response>[]) =>
  <Request extends z.ZodType>(name: Channel["name"], request: () => Request): Channel<Request, Response> =>
    channel(name, request, response, errors)

/** What a caller writes: fields with a default may be missing. */
export type ChannelInput<C extends Channel> = z.input<C["request"]>

/** What the main process acts on: trimmed, and with its defaults. */
export type ChannelRequest<C extends Channel> = z.output<C["request"]>

export type ChannelResponse<C extends Channel> = z.output<C["response"]>

/** What a success carries. */
export type ChannelData<C extends Channel> = Extract<ChannelResponse<C>, { ok: true }>["data"]

export type ChannelErrorCode<C extends Channel> = ErrorCodeOf<C["response"]>

/** News that the main process sends to pages without being asked. */
export interface EventChannel<Payload extends z.ZodType = z.ZodType> {
  readonly name: `vantelo:${string}`
  readonly payload: Payload
}
