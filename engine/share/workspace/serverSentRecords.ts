import { Stream } from "effect"

const recordIn = (data: ReadonlyArray<string>): ReadonlyArray<unknown> => {
  try {
    return data.length === 0 ? [] : [JSON.parse(data.join("\n"))]
  } catch {
    return []
  }
}

/** Reads a stream of server-sent events. What isn't JSON is passed over. */
export const serverSentRecords = <E, R>(bytes: Stream.Stream<Uint8Array, E, R>): Stream.Stream<unknown, E, R> =>
  bytes.pipe(
    Stream.decodeText,
    Stream.splitLines,
    // The last record may lack the empty line after it.
    Stream.concat(Stream.make("")),
    Stream.mapAccum(
      (): ReadonlyArray<string> => [],
      (data, line) => {
        if (line === "") return [[], recordIn(data)] as const
        const field = /^data(?:: ?([^]*))?$/.exec(line)
        return [field ? [...data, field[1] ?? ""] : data, []] as const
      },
    ),
  )
