import { Effect, Fiber, Stream } from "effect"
import type { Context } from "effect"
import * as ChildProcess from "effect/process/ChildProcess"
import type { ChildProcessHandle, ChildProcessSpawner, ExitStatus } from "effect/process/ChildProcessSpawner"
import type * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { exitStatusOf } from "../../foundation/process/ChildProcessSpawner.ts"
import { waitForAbort } from "../../foundation/process/waitForAbort.ts"
import * as Shell from "../../project/shell/Shell.ts"
import type { ToolContext } from "../ToolContext.ts"
import type * as Truncate from "../Truncate.ts"
import * as CommandMark from "./CommandMark.ts"
import * as CommandOutput from "./CommandOutput.ts"
import { endTree } from "./endTree.ts"

export interface RunInput {
  /** The path of the shell. */
  readonly shell: string
  readonly command: string
  readonly cwd: string
  readonly env: Readonly<Record<string, string | undefined>>
  /** In milliseconds. */
  readonly timeout: number
}

export interface Services {
  readonly spawner: Context.Service.Shape<typeof ChildProcessSpawner>
  readonly files: FSUtil.Interface
  readonly truncate: Truncate.Interface
}

/** Where what a command prints goes. */
interface Sink extends Pick<CommandOutput.CommandOutput, "add" | "count"> {
  readonly end: Effect.Effect<unknown>
}

type Watcher = Pick<ToolContext, "abort" | "metadata">

const onWindows = process.platform === "win32"

/**
 * A program whose two outputs are one, in the order in which it writes them: two pipes are read in any order. Bash is
 * started by itself, since other shells lose the functions that it exports.
 */
export const inOneStream = (program: string, args: ReadonlyArray<string>): [string, ReadonlyArray<string>] => {
  if (onWindows) return [program, args]
  const starter = Shell.name(program) === "bash" ? program : "/bin/sh"
  return [starter, ["-c", 'exec "$0" "$@" 2>&1', program, ...args]]
}

const commandOf = ({ shell, command, cwd, env }: RunInput) => {
  const options = { cwd, env, stdin: "ignore", detached: !onWindows } as const
  if (!onWindows) return ChildProcess.make(...inOneStream(shell, ["-c", command]), options)
  return Shell.ps(shell)
    ? ChildProcess.make(shell, ["-NoLogo", "-NoProfile", "-NonInteractive", "-Command", command], options)
    : ChildProcess.make(command, [], { ...options, shell })
}

/** Each output is decoded alone: their chunks may meet within a character. */
const textOf = ({ stdout, stderr }: ChildProcessHandle) =>
  Stream.merge(Stream.decodeText(stdout), Stream.decodeText(stderr))

/**
 * Reads on after the call has ended, since a server that the command left in the background would come to a halt when
 * nobody reads what it prints.
 */
export const follow = (
  handle: ChildProcessHandle,
  output: Pick<Sink, "add">,
  { metadata }: Pick<Watcher, "metadata">,
) =>
  Stream.runForEach(
    textOf(handle),
    Effect.fnUntraced(function* (text) {
      const shown = yield* output.add(text)
      if (shown !== undefined) yield* metadata({ metadata: { output: shown } })
    }),
  ).pipe(Effect.orDie, Effect.forkDetach)

/** The last words of a command that has ended are there in a moment. Its background processes may go on for ever. */
export const untilQuiet = Effect.fnUntraced(function* ({ count }: Pick<Sink, "count">) {
  let before = -1
  for (let waits = 0; waits < 20; waits++) {
    const now = yield* count
    if (now === before) return
    before = now
    yield* Effect.sleep("100 millis")
  }
})

export type End = ExitStatus | "aborted" | "expired"

export const exitCodeOf = (end: End) => (typeof end === "object" && end._tag === "Exited" ? end.code : null)

const notes = (end: End, timeout: number): ReadonlyArray<string> => {
  if (end === "aborted") return ["User aborted the command"]
  if (end !== "expired") return []
  return [
    `shell tool terminated command after exceeding timeout ${timeout} ms. If this command is expected to take longer and is not waiting for interactive input, retry with a larger timeout value in milliseconds.`,
  ]
}

const frame = ({ text, outputPath }: CommandOutput.Ending, remarks: ReadonlyArray<string>): string =>
  [
    ...CommandOutput.remainder(outputPath),
    text || "(no output)",
    ...(remarks.length > 0 ? [["<shell_metadata>", ...remarks, "</shell_metadata>"].join("\n")] : []),
  ].join("\n\n")

/** Runs a command to its end, or ends it with all that it started when time is up or the call is aborted. */
export const runToEnd = (
  spawner: Services["spawner"],
  input: RunInput,
  output: Sink,
  watcher: Watcher,
): Effect.Effect<End> =>
  Effect.gen(function* () {
    const mark = CommandMark.make()
    const handle = yield* spawner.spawn(commandOf({ ...input, env: { ...input.env, ...mark } }))
    const endAll = Effect.uninterruptible(endTree(handle, mark))
    const reader = yield* follow(handle, output, watcher)
    yield* Effect.addFinalizer(() => output.end)
    const first = yield* Effect.raceAllFirst<Effect.Effect<End, unknown>>([
      Effect.orElseSucceed(waitForAbort(watcher.abort), () => "aborted"),
      exitStatusOf(handle),
      Effect.as(Effect.sleep(input.timeout + 100), "expired"),
      Effect.andThen(Fiber.join(reader), Effect.never),
    ]).pipe(Effect.onInterrupt(() => endAll))
    if (typeof first === "string") yield* endAll
    yield* Effect.raceFirst(Fiber.join(reader), untilQuiet(output))
    return first
  }).pipe(Effect.scoped, Effect.orDie)

/** What a model reads of a command. */
export const runCommand = Effect.fn("ShellTool.run")(function* (
  { spawner, files, truncate }: Services,
  input: RunInput,
  watcher: Watcher,
) {
  const output = CommandOutput.make(yield* truncate.limits(), truncate, files)
  yield* watcher.metadata({ metadata: { output: "" } })
  const end = watcher.abort.aborted ? "aborted" : yield* runToEnd(spawner, input, output, watcher)
  const ending = yield* output.end
  const framed = frame(ending, notes(end, input.timeout))
  return {
    title: input.command,
    output: framed,
    metadata: {
      output: ending.preview || CommandOutput.preview(framed),
      exit: exitCodeOf(end),
      truncated: ending.outputPath !== undefined,
      ...(ending.outputPath && { outputPath: ending.outputPath }),
    },
  }
})
