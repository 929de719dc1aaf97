import type { Link } from "./Link.ts"

/** Tells the engine the lines that can still be shown, and of the others only how many there are. */
export const createLog = (link: Link, maxBytes: number) => {
  let bytes = 0
  let count = 0
  const tellCount = () => link.tell({ type: "lines", count })
  return {
    write: (line: string): void => {
      count += 1
      bytes += Buffer.byteLength(line) + 1
      if (bytes <= maxBytes) link.tell({ type: "log", line })
      // Now and then, for a script that is ended from outside.
      else if (count % 1024 === 0) tellCount()
    },
    end: (): void => {
      if (bytes > maxBytes) tellCount()
    },
  }
}
