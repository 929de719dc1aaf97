import { callEngine, type CallAnswer, type CallOptions } from "./callEngine.ts"
import { type ClientSettings, defaultBaseUrl, headersOf, type ResponseStyle } from "./ClientSettings.ts"
import { eventStream, type StreamOptions } from "./eventStream.ts"
import type { InputOf, Operation, OutputOf } from "./Operation.ts"
import { operations, streams } from "./operations.ts"

type Operations = typeof operations

type Call<One, Usual extends ResponseStyle> = <Style extends ResponseStyle = Usual>(
  input?: InputOf<One>,
  options?: CallOptions<Style>,
) => Promise<CallAnswer<Style, OutputOf<One>>>

type Streams = typeof streams

/** A connection that breaks is made anew. The first event on each says that what happened before it is missing. */
type Follow = (input?: object, options?: StreamOptions) => Promise<{ readonly stream: AsyncGenerator<unknown> }>

export type TessaretClient<Style extends ResponseStyle = "fields"> = {
  readonly [Group in keyof Operations]: {
    readonly [Name in keyof Operations[Group]]: Call<Operations[Group][Name], Style>
  }
} & {
  readonly [Group in keyof Streams]: { readonly [Name in keyof Streams[Group]]: Follow }
}

type Table<Entry> = Readonly<Record<string, Readonly<Record<string, Entry>>>>

const mapTable = <Entry, Result>(table: Table<Entry>, map: (entry: Entry) => Result) =>
  Object.fromEntries(
    Object.entries(table).map(([group, members]) => [
      group,
      Object.fromEntries(Object.entries(members).map(([name, entry]) => [name, map(entry)])),
    ]),
  )

/** Speaks to an engine's server, for one of its directories. It opens no connection until it is asked for something. */
export const createTessaretClient = <Style extends ResponseStyle = "fields">(
  settings: ClientSettings<Style> = {},
): TessaretClient<Style> => {
  const calls = mapTable(
    operations as Table<Operation>,
    (operation) =>
      (input: object = {}, options?: CallOptions) =>
        callEngine(settings, operation, input as Readonly<Record<string, unknown>>, options),
  )
  const follows = mapTable(streams, (path): Follow => async (_, options) => ({
    stream: eventStream(new URL(path, settings.baseUrl ?? defaultBaseUrl).href, headersOf(settings), options),
  }))
  const groups = Object.keys({ ...calls, ...follows }).map((group) => [group, { ...calls[group], ...follows[group] }])
  return Object.fromEntries(groups) as TessaretClient<Style>
}
