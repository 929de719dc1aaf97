/**
 * What a command prints: its end for the model, its latest part for those who watch, and all of it in a file once it is
 * long. However much there is, little of it is held in memory.
 */
import { Effect, Semaphore } from "effect"
import type * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import type * as Truncate from "../Truncate.ts"
import { tail } from "./tail.ts"

export const MAX_METADATA_LENGTH = 30_000

export const preview = (text: string): string =>
  text.length <= MAX_METADATA_LENGTH ? text : `...\n\n${text.slice(-MAX_METADATA_LENGTH)}`

export interface Ending {
  /** For the model. */
  readonly text: string
  /** The file with all of it, if the text isn't. */
  readonly outputPath: string | undefined
  readonly preview: string
}

/** What stands above the end of a long output. */
export const remainder = (outputPath: string | undefined): ReadonlyArray<string> =>
  outputPath === undefined ? [] : ["...output truncated...", `Full output saved to: ${outputPath}`]

export interface CommandOutput {
  /** Gives the new preview; nothing after the end. */
  readonly add: (text: string) => Effect.Effect<string | undefined>
  /** How often something came. Waits for what is being added. */
  readonly count: Effect.Effect<number>
  /** What comes later is dropped. */
  readonly end: Effect.Effect<Ending>
}

export const make = (
  limits: Truncate.Limits,
  truncate: Pick<Truncate.Interface, "write">,
  files: Pick<FSUtil.Interface, "writeFileString">,
): CommandOutput => {
  const lock = Semaphore.makeUnsafe(1)
  const recent: Array<{ readonly text: string; readonly size: number }> = []
  let [recentSize, count, ended] = [0, 0, false]
  let [head, shown] = ["", ""]
  let outputPath: string | undefined

  const remember = (text: string) => {
    const size = Buffer.byteLength(text)
    recent.push({ text, size })
    recentSize += size
    for (let first = recent[0]; first && recentSize - first.size > limits.maxBytes; first = recent[0]) {
      recent.shift()
      recentSize -= first.size
    }
  }

  const store = Effect.fnUntraced(function* (text: string) {
    if (outputPath !== undefined) return yield* files.writeFileString(outputPath, text, { flag: "a" })
    head += text
    if (Buffer.byteLength(head) <= limits.maxBytes) return
    outputPath = yield* truncate.write(head)
    head = ""
  })

  const add = Effect.fnUntraced(function* (text: string) {
    if (ended) return undefined
    count++
    remember(text)
    shown = preview(shown + text)
    yield* store(text)
    return shown
  }, Effect.orDie)

  const end = Effect.gen(function* () {
    ended = true
    const text = recent.map((chunk) => chunk.text).join("")
    const last = tail(text, limits)
    if (last !== undefined) outputPath ??= yield* truncate.write(text)
    return { text: last ?? text, outputPath, preview: shown }
  })

  return {
    add: (text) => lock.withPermit(add(text)),
    count: lock.withPermit(Effect.sync(() => count)),
    end: lock.withPermit(end),
  }
}
