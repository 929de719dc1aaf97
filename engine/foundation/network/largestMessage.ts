/**
 * One answer may hold a whole file, but not all of the engine's memory: a message is read whole, even when nobody waits for
 * it any more.
 */
export const LARGEST_MESSAGE = 256 * 1024 * 1024

const isEventStream = ({ headers }: Response) => headers.get("content-type")?.includes("text/event-stream") ?? false

/** An event ends with an empty line. */
const endsEvent = ({ buffer, byteOffset, length }: Uint8Array) => {
  const piece = Buffer.from(buffer, byteOffset, length)
  return piece.includes("\n\n") || piece.includes("\n\r\n")
}

/** The same response, which fails once a message in it grows too large. */
export const withLargestMessage = (response: Response, limit: number = LARGEST_MESSAGE): Response => {
  const { body, status, statusText, headers } = response
  if (!body) return response
  const hasEvents = isEventStream(response)
  let size = 0
  const measured = new TransformStream<Uint8Array, Uint8Array>({
    transform: (piece, stream) => {
      size += piece.length
      if (size > limit) return stream.error(new Error("The server's answer is too large"))
      if (hasEvents && endsEvent(piece)) size = 0
      stream.enqueue(piece)
    },
  })
  return new Response(body.pipeThrough(measured), { status, statusText, headers })
}
