import { EngineError, parsed } from "./callEngine.ts"
import { pause } from "./pause.ts"

export interface StreamOptions {
  readonly signal?: AbortSignal
  /** No limit unless there is one here. */
  readonly maxAttempts?: number
}

const firstDelay = 3_000
const longestDelay = 30_000

/**
 * The data of server-sent events, for as long as the server sends them. A connection that breaks is made anew. What
 * happened meanwhile is not repeated: the server's first event on each connection tells that there was a gap.
 */
export async function* eventStream(
  url: string,
  headers: Headers,
  { signal, maxAttempts = Infinity }: StreamOptions = {},
): AsyncGenerator<unknown, void, undefined> {
  const reader = { lastId: "", delay: firstDelay }
  for (let attempt = 1; !signal?.aborted; attempt++) {
    try {
      const all = new Headers(headers)
      all.set("accept", "text/event-stream")
      if (reader.lastId) all.set("last-event-id", reader.lastId)
      const response = await fetch(url, { headers: all, ...(signal && { signal }) })
      if (!response.ok) throw new EngineError(response.status, await response.text())
      if (!response.body) throw new Error("No body in SSE response")
      yield* eventsIn(response.body, reader)
      return
    } catch (error) {
      if (signal?.aborted) return
      // A server that refuses will go on refusing.
      const isRefusal = error instanceof EngineError && error.status < 500
      if (isRefusal || attempt >= maxAttempts) throw error
      await pause(Math.min(reader.delay * 2 ** (attempt - 1), longestDelay), signal)
    }
  }
}

interface Reader {
  lastId: string
  delay: number
}

async function* eventsIn(body: ReadableStream<Uint8Array>, reader: Reader) {
  const begun: Array<string> = []
  let halfLineEnd = ""
  for await (const text of body.pipeThrough(new TextDecoderStream() as never) as unknown as AsyncIterable<string>) {
    // A line end can be cut in two between the pieces.
    const all = halfLineEnd + text
    halfLineEnd = all.endsWith("\r") ? "\r" : ""
    const piece = all.slice(0, all.length - halfLineEnd.length).replaceAll(/\r\n?/g, "\n")
    if (!piece) continue
    const isEnd = piece.includes("\n\n") || (piece.startsWith("\n") && begun.at(-1)?.endsWith("\n"))
    begun.push(piece)
    if (!isEnd) continue
    // An event may hold a whole file, so its pieces are joined once.
    const events = begun.splice(0).join("").split("\n\n")
    const rest = events.pop()
    if (rest) begun.push(rest)
    for (const event of events) {
      const data = dataOf(event, reader)
      if (data !== undefined) yield parsed(data)
    }
  }
}

/** Undefined for comments and other events without data. */
const dataOf = (event: string, reader: Reader): string | undefined => {
  const data: string[] = []
  for (const line of event.split("\n")) {
    const [, field, value = ""] = /^([^:]*):? ?(.*)$/s.exec(line) ?? []
    if (field === "data") data.push(value)
    else if (field === "id") reader.lastId = value
    else if (field === "retry" && /^\d+$/.test(value)) reader.delay = Number(value)
  }
  return data.length > 0 ? data.join("\n") : undefined
}
