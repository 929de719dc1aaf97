import type { Readable } from "node:stream"

/** Hands over each line once it is whole. Node's own reader also ends lines at signs that JSON leaves as they are. */
export const linesOf = (stream: Readable, take: (line: string) => void): void => {
  let parts: Array<string> = []
  stream.setEncoding("utf8").on("data", (chunk: string) => {
    const [end = "", ...others] = chunk.split("\n")
    parts.push(end)
    for (const next of others) {
      take(parts.join(""))
      parts = [next]
    }
  })
}
