import { Effect, Fiber } from "effect"
import { makeByteCollector } from "../../foundation/process/collectBytes.ts"
import { exitCodeOf, type RunInput, runToEnd, type Services } from "../shell/runCommand.ts"

/** The beginning of what a command prints. */
const captureOf = (maxBytes: number) => {
  const collector = makeByteCollector(maxBytes)
  let [count, ended] = [0, false]
  return {
    add: (text: string) =>
      Effect.sync(() => {
        if (ended) return undefined
        count++
        collector.add(Buffer.from(text))
        return undefined
      }),
    count: Effect.sync(() => count),
    end: Effect.sync(() => void (ended = true)),
    text: () => {
      const { bytes, truncated } = collector.result()
      // The limit may lie within a character.
      return { output: new TextDecoder().decode(bytes, { stream: truncated }), truncated }
    },
  }
}

const createStop = () => new AbortController()

/** Runs a command and holds what it prints. When the caller is interrupted, everything that it started ends too. */
export const captureCommand = Effect.fn("BashTool.run")(function* (
  spawner: Services["spawner"],
  input: RunInput,
  maxBytes: number,
) {
  const capture = captureOf(maxBytes)
  const stop = createStop()
  const watcher = { abort: stop.signal, metadata: () => Effect.void }
  const end = yield* Effect.acquireUseRelease(
    Effect.forkDetach(Effect.interruptible(runToEnd(spawner, input, capture, watcher))),
    Fiber.join,
    (running) => {
      stop.abort()
      return Effect.asVoid(Fiber.await(running))
    },
  )
  return { ...capture.text(), exit: exitCodeOf(end), isExpired: end === "expired" }
})
