/** Runs a script in a process of its own and answers its tool calls. */
import { Deferred, Effect } from "effect"
import type { ChildProcess } from "node:child_process"
import { boundLogs } from "./boundLogs.ts"
import type { ToolDefinition } from "./catalogue/ToolDefinition.ts"
import type { Result } from "./ExecutionResult.ts"
import { type ExecutionLimits, MEMORY } from "./limits.ts"
import { linesOf } from "./linesOf.ts"
import type { Diagnostic, Start, ToEngine, ToScript } from "./messages.ts"
import { ScriptClock } from "./ScriptClock.ts"
import { startScriptProcess } from "./startScriptProcess.ts"
import * as ToolRuns from "./ToolRuns.ts"

type Message<Type> = Extract<ToEngine, { readonly type: Type }>

type End = Message<"value" | "error">

type Listeners = { readonly [Type in ToEngine["type"]]: (message: Message<Type>) => void }

const failure = (kind: Diagnostic["kind"], message: string): End => ({ type: "error", error: { kind, message } })

const outOfMemory = failure(
  "ExecutionFailure",
  `Execution ended early. Most likely the script needed more memory than the ${MEMORY} MB that it may have; work with less data at a time.`,
)

/** What the engine has heard of a script. */
interface Heard {
  readonly calls: Array<{ readonly name: string }>
  readonly lines: Array<string>
  /** Of lines, also of those that weren't told. */
  count: number
}

const startProcess = Effect.acquireRelease(Effect.sync(startScriptProcess), (script) =>
  Effect.sync(() => script.kill("SIGKILL")),
)

const writerTo = ({ stdin, stdio }: ChildProcess) => {
  // A script that has ended hears no answers.
  for (const pipe of [stdin, stdio[3]]) pipe?.on("error", () => {})
  return (message: Start | ToScript, onTold?: () => void) => {
    stdin?.write(`${JSON.stringify(message)}\n`, onTold)
  }
}

const listen = (script: ChildProcess, listeners: Listeners, end: (message: End) => void) => {
  linesOf(script.stdout!, (line) => {
    try {
      const message = JSON.parse(line) as ToEngine
      listeners[message.type](message as never)
    } catch {
      end(failure("ExecutionFailure", "The script's process no longer makes sense."))
    }
  })
  script.once("error", ({ message }) => end(failure("ExecutionFailure", `Scripts can't be run: ${message}`)))
  // By then, everything that it has said was heard.
  script.once("close", () => end(outOfMemory))
}

const converse = Effect.fnUntraced(function* (
  start: Start,
  tools: ReadonlyArray<ToolDefinition>,
  observers: ToolRuns.Observers,
  heard: Heard,
) {
  const ended = yield* Deferred.make<End>()
  const end = (message: End) => void Deferred.doneUnsafe(ended, Effect.succeed(message))
  const { timeoutMs } = start.limits
  const clock = yield* Effect.acquireRelease(
    Effect.sync(
      () =>
        new ScriptClock(timeoutMs, () => end(failure("TimeoutExceeded", `Execution timed out after ${timeoutMs}ms.`))),
    ),
    (running) => Effect.sync(() => running.stop()),
  )
  // Before the process, which must end first: a tool may be telling it something.
  const makeRuns = yield* ToolRuns.make(tools, observers)
  const script = yield* startProcess
  const write = writerTo(script)
  let answers = 0
  const tell = (message: ToScript, onTold?: () => void) => {
    answers += 1
    clock.scriptWaits(false)
    write(message, onTold)
  }
  const runs = makeRuns({ clock, tell })

  const listeners: Listeners = {
    begun: () => clock.begin(),
    call: ({ index, path, input, beginning }) => {
      const name = path.join(".")
      heard.calls.push({ name })
      runs.start({ index, name, input, beginning })
    },
    refused: ({ index }) => runs.refused(index),
    cancel: ({ index }) => runs.cancel(index),
    waiting: ({ heard: count }) => clock.scriptWaits(count === answers),
    ping: (message) => tell(message),
    log: ({ line }) => {
      heard.lines.push(line)
      heard.count = heard.lines.length
    },
    lines: ({ count }) => {
      heard.count = count
    },
    value: end,
    error: end,
  }
  listen(script, listeners, end)
  write(start)
  return yield* Deferred.await(ended)
}, Effect.scoped)

/** Whatever a script does, this gives a result. Only the caller can interrupt it, and the script with it. */
export const executeScript = Effect.fnUntraced(function* (
  code: string,
  tools: ReadonlyArray<ToolDefinition>,
  limits: ExecutionLimits,
  observers: ToolRuns.Observers,
) {
  const heard: Heard = { calls: [], lines: [], count: 0 }
  const start: Start = { code, limits, tools: tools.map(({ path, input, output }) => ({ path, input, output })) }
  const ended =
    code.trim() === ""
      ? failure("ParseError", "Code cannot be empty.")
      : yield* converse(start, tools, observers, heard)
  const [bytes, isValueCut] = ended.type === "value" ? [ended.bytes, ended.isCut] : [0, false]
  const { logs, isCut } = boundLogs(heard.lines, heard.count, limits.maxOutputBytes - bytes)
  const details = {
    ...(logs.length > 0 && { logs }),
    ...((isCut || isValueCut) && { truncated: true as const }),
    toolCalls: heard.calls,
  }
  const result: Result =
    ended.type === "value"
      ? { ok: true, value: ended.value, ...details }
      : { ok: false, error: ended.error, ...details }
  return result
})
