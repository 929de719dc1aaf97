/** Speaks with the engine. Nothing else happens meanwhile: a script that waits has nothing else to do. */
import { readSync, writeSync } from "node:fs"
import type { Start, ToEngine, ToScript } from "../messages.ts"

export interface Link {
  readonly tell: (message: ToEngine) => void
  readonly hear: () => ToScript | Start
}

const INPUT = 0
const OUTPUT = 1
const LINE_FEED = 10

/** Without the engine, nobody needs the script's result. A script must not be able to catch this. */
const orEnd = (work: () => number): number => {
  try {
    return work()
  } catch {
    return process.exit(1)
  }
}

export const createLink = (): Link => {
  const chunk = Buffer.alloc(256 * 1024)
  let rest = Buffer.alloc(0)

  const readLine = (): Buffer => {
    const parts: Array<Buffer> = []
    for (;;) {
      const end = rest.indexOf(LINE_FEED)
      if (end !== -1) {
        parts.push(rest.subarray(0, end))
        rest = rest.subarray(end + 1)
        return Buffer.concat(parts)
      }
      parts.push(rest)
      const length = orEnd(() => readSync(INPUT, chunk))
      if (length === 0) process.exit(1)
      rest = Buffer.from(chunk.subarray(0, length))
    }
  }

  return {
    hear: () => JSON.parse(readLine().toString()),
    tell: (message) => {
      const line = Buffer.from(`${JSON.stringify(message)}\n`)
      for (let sent = 0; sent < line.length;) sent += orEnd(() => writeSync(OUTPUT, line, sent))
    },
  }
}
