import { Effect, Stream } from "effect"

export interface CollectedBytes {
  readonly bytes: Buffer
  /** Whether more came than was kept. */
  readonly truncated: boolean
}

/** Keeps the first `limit` bytes and counts the rest as dropped. */
export const makeByteCollector = (limit = Infinity) => {
  const chunks: Array<Uint8Array> = []
  let room = limit
  let truncated = false
  return {
    add: (chunk: Uint8Array) => {
      const kept = chunk.subarray(0, room)
      truncated ||= kept.length < chunk.length
      room -= kept.length
      if (kept.length > 0) chunks.push(kept)
    },
    result: (): CollectedBytes => ({ bytes: Buffer.concat(chunks), truncated }),
  }
}

/** Reads a stream to its end, whatever its length, and keeps no more than `limit` bytes of it. */
export const collectBytes = <E, R>(
  stream: Stream.Stream<Uint8Array, E, R>,
  limit?: number,
): Effect.Effect<CollectedBytes, E, R> =>
  Effect.suspend(() => {
    const collector = makeByteCollector(limit)
    return Effect.map(
      Stream.runForEach(stream, (chunk) => Effect.sync(() => collector.add(chunk))),
      collector.result,
    )
  })
