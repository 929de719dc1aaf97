/** Runs the tools that a script calls, and tells it how each of them ended. */
import { Cause, Effect, Exit, Fiber, FiberSet, Semaphore } from "effect"
import { dottedName, type ToolDefinition } from "./catalogue/ToolDefinition.ts"
import { TOOL_CALL_CONCURRENCY } from "./limits.ts"
import type { ToolFailure, ToScript } from "./messages.ts"
import type { ScriptClock } from "./ScriptClock.ts"
import { ToolError } from "./ToolError.ts"

export interface StartedCall {
  /** Counts from 0, in the order in which the script made its calls. */
  readonly index: number
  readonly name: string
  readonly input: unknown
  /** Of a long input, for those who only look at it. */
  readonly beginning?: string | undefined
}

export interface Observers {
  readonly onToolCallStart: (call: StartedCall) => Effect.Effect<void>
  /** Comes twice when an answer turns out to be of no use to the script. */
  readonly onToolCallEnd: (index: number, outcome: "success" | "failure") => Effect.Effect<void>
}

export interface Script {
  readonly clock: ScriptClock
  readonly tell: (message: ToScript, onTold?: () => void) => void
}

export interface ToolRuns {
  readonly start: (call: StartedCall) => void
  readonly cancel: (index: number) => void
  /** The script can't use the answer. */
  readonly refused: (index: number) => void
}

const failureOf = (cause: Cause.Cause<unknown>): ToolFailure => {
  const error = Cause.squash(cause)
  return { kind: "ToolFailure", message: error instanceof ToolError ? error.message : "Tool execution failed" }
}

const answerOf = (index: number, exit: Exit.Exit<unknown, unknown>): ToScript => {
  if (Exit.isSuccess(exit)) return { type: "answer", index, value: exit.value ?? null }
  if (Cause.hasInterruptsOnly(exit.cause)) return { type: "cancelled", index }
  return { type: "failure", index, failure: failureOf(exit.cause) }
}

/** What still runs ends with the scope. */
export const make = Effect.fnUntraced(function* (
  tools: ReadonlyArray<ToolDefinition>,
  { onToolCallStart, onToolCallEnd }: Observers,
) {
  const fork = yield* FiberSet.makeRuntime()
  const permits = yield* Semaphore.make(TOOL_CALL_CONCURRENCY)
  const byName = new Map(tools.map((tool) => [dottedName(tool), tool]))
  const fibers = new Map<number, Fiber.Fiber<unknown, unknown>>()

  return ({ clock, tell }: Script): ToolRuns => {
    const untimed = <A, E>(work: Effect.Effect<A, E>) =>
      Effect.acquireUseRelease(
        Effect.sync(() => clock.userIsAsked(1)),
        () => work,
        () => Effect.sync(() => clock.userIsAsked(-1)),
      )

    /** A script that is at work reads no answers, and the engine mustn't gather them meanwhile. */
    const told = (message: ToScript) => Effect.callback<void>((resume) => tell(message, () => resume(Effect.void)))

    const run = (call: StartedCall) =>
      Effect.suspend(() => byName.get(call.name)!.run(call.input, { untimed })).pipe(
        Effect.onExit((exit) => onToolCallEnd(call.index, Exit.isSuccess(exit) ? "success" : "failure")),
        Effect.exit,
        Effect.flatMap((exit) => told(answerOf(call.index, exit))),
      )

    return {
      start: (call) => {
        const { index } = call
        const work = onToolCallStart(call).pipe(
          Effect.andThen(permits.withPermit(run(call))),
          Effect.onInterrupt(() => Effect.sync(() => tell({ type: "cancelled", index }))),
          Effect.ensuring(Effect.sync(() => fibers.delete(index))),
        )
        fibers.set(index, fork(work))
      },
      cancel: (index) => {
        const fiber = fibers.get(index)
        if (fiber) fork(Fiber.interrupt(fiber))
      },
      refused: (index) => void fork(onToolCallEnd(index, "failure")),
    }
  }
})
