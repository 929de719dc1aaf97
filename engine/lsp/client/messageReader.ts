/** Takes what a server prints apart into messages. One that never stops talking is given up before it stops the engine. */
import type { Readable } from "node:stream"
import type { MessageReader } from "vscode-jsonrpc/node"

/** Some programs say a word of their own between two messages, but not a book. */
const longestAside = 64_000
const longestMessage = 100_000_000

/** So many messages may come at once, when a large project is looked at, and so many more in each second. */
const mostAtOnce = 20_000
const mostInSecond = 1000
/** A longer one counts as several. */
const usualLength = 5000

const createAllowance = () => {
  let used = 0
  let countedAt = Date.now()
  return (length: number): boolean => {
    const now = Date.now()
    used = Math.max(0, used - ((now - countedAt) / 1000) * mostInSecond) + 1 + length / usualLength
    countedAt = now
    return used <= mostAtOnce
  }
}

/** What is no JSON is no message. */
const parse = (text: string) => {
  try {
    return [JSON.parse(text)]
  } catch {
    return []
  }
}

/** The first message, as far as it is there, and where it ends. */
const frameOf = (input: Buffer) => {
  const start = input.indexOf("\r\n\r\n") + 4
  if (start < 4) return undefined
  const length = /content-length: *(\d+)/i.exec(input.toString("latin1", 0, start))?.[1]
  return { start, end: start + Number(length ?? 0) }
}

/** Gives the messages in each piece of output. Fails when it is too much. */
const createSplitter = () => {
  const isAllowed = createAllowance()
  let chunks: Array<Buffer> = []
  let missing = 0

  return function* (chunk: Buffer): Generator<any> {
    chunks.push(chunk)
    missing -= chunk.length
    if (missing > 0) return
    let input = Buffer.concat(chunks)
    let frame = frameOf(input)
    while (frame && frame.end <= input.length) {
      const { start, end } = frame
      if (!isAllowed(end)) throw new Error("Too many messages")
      yield* parse(input.toString("utf8", start, end))
      input = input.subarray(end)
      frame = frameOf(input)
    }
    if (frame ? frame.end > longestMessage : input.length > longestAside) throw new Error("No end of a message")
    chunks = [input]
    missing = frame ? frame.end - input.length : 0
  }
}

/** The library's own reader keeps everything, and looks again and again at what has no end. */
export const messageReader = (output: Readable, giveUp: () => void): MessageReader => {
  const never = () => ({ dispose: () => {} })
  return {
    onError: never,
    onClose: never,
    onPartialMessage: never,
    dispose: () => {},
    listen: (callback) => {
      const split = createSplitter()
      const read = (chunk: Buffer) => {
        try {
          for (const message of split(chunk)) callback(message)
        } catch {
          output.off("data", read)
          giveUp()
        }
      }
      output.on("data", read)
      return { dispose: () => void output.off("data", read) }
    },
  }
}
