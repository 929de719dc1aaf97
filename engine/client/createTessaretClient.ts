import { callEngine, type CallOptions, type CallResult } from "./callEngine.ts"
import { type ClientSettings, defaultBaseUrl, headersOf } from "./ClientSettings.ts"
import { eventStream, type StreamOptions } from "./eventStream.ts"
import { type InputOf, type Operation, type OutputOf, requestOf } from "./Operation.ts"
import { eventOperation, operations } from "./operations.ts"

type Operations = typeof operations

type Call<One> = (input?: InputOf<One>, options?: CallOptions) => Promise<CallResult<OutputOf<One>>>

/** An event as the server sends it. */
export interface EngineEvent {
  readonly id: string
  readonly type: string
  readonly properties: Readonly<Record<string, unknown>>
}

export type TessaretClient = {
  readonly [Group in keyof Operations]: { readonly [Name in keyof Operations[Group]]: Call<Operations[Group][Name]> }
} & {
  readonly event: {
    readonly subscribe: (
      input?: object,
      options?: StreamOptions,
    ) => Promise<{ readonly stream: AsyncGenerator<unknown> }>
  }
}

/** Speaks to an engine's server, for one of its directories. It opens no connection until it is asked for something. */
export const createTessaretClient = (settings: ClientSettings = {}): TessaretClient => {
  const call =
    (operation: Operation) =>
    (input: object = {}, options?: CallOptions) =>
      callEngine(settings, operation, input as Readonly<Record<string, unknown>>, options)
  const groups = Object.entries(operations).map(([group, members]) => [
    group,
    Object.fromEntries(Object.entries(members).map(([name, operation]) => [name, call(operation as Operation)])),
  ])
  const subscribe = async (input: object = {}, options?: StreamOptions) => {
    const { url } = requestOf(settings.baseUrl ?? defaultBaseUrl, eventOperation, input as Record<string, unknown>)
    return { stream: eventStream(url, headersOf(settings), options) }
  }
  return { ...Object.fromEntries(groups), event: { subscribe } } as TessaretClient
}
