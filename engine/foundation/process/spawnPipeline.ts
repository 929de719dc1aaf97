/**
 * Starts the commands of a pipeline one by one, each with the output of the one before it. A pipeline of the platform
 * would do the same, but tells only how its last command ended.
 */
import { flattenCommand } from "@effect/platform-node/NodeChildProcessSpawner"
import { Effect, type Scope, Stream } from "effect"
import type { PlatformError } from "effect/PlatformError"
import * as ChildProcess from "effect/process/ChildProcess"
import { type ChildProcessHandle as Handle, makeHandle } from "effect/process/ChildProcessSpawner"

type Spawn = (command: ChildProcess.StandardCommand) => Effect.Effect<Handle, PlatformError, Scope.Scope>
type Output = Handle["stdout"]

const outputsOf = (handle: Handle, { additionalFds = {} }: ChildProcess.CommandOptions) =>
  new Map<string, Output>([
    ["stdout", handle.stdout],
    ["stderr", handle.stderr],
    ...Object.keys(additionalFds).map(
      (name) => [name, handle.getOutputFd(ChildProcess.parseFdName(name) ?? 0)] as const,
    ),
  ])

/** What goes on to the next command. The rest is read and dropped, or a full pipe would stop this one. */
const outputFor = Effect.fnUntraced(function* (
  handle: Handle,
  { options }: ChildProcess.StandardCommand,
  { from = "stdout" }: ChildProcess.PipeOptions,
) {
  const outputs = outputsOf(handle, options)
  const chosen = outputs.has(from) ? from : "stdout"
  for (const [name, output] of outputs)
    if (name !== chosen && (from !== "all" || name.startsWith("fd")))
      yield* Effect.forkScoped(Effect.ignore(Stream.runDrain(output)))
  return from === "all" ? handle.all : (outputs.get(chosen) ?? Stream.empty)
})

const fedWith = (
  { command, args, options }: ChildProcess.StandardCommand,
  stream: Output,
  { to = "stdin" }: ChildProcess.PipeOptions,
) => {
  const { stdin, additionalFds } = options
  if (ChildProcess.parseFdName(to) !== undefined) {
    const present = additionalFds?.[to as `fd${number}`]
    const isDuplex = typeof present === "object" && present.type === "duplex"
    const input = isDuplex ? { ...present, stream } : { type: "input" as const, stream }
    return ChildProcess.make(command, args, { ...options, additionalFds: { ...additionalFds, [to]: input } })
  }
  const settings = typeof stdin === "object" && !Stream.isStream(stdin) ? stdin : {}
  return ChildProcess.make(command, args, { ...options, stdin: { ...settings, stream } })
}

/** Fails as soon as one of the commands can't be fed. */
const untilFailure = (handles: ReadonlyArray<Handle>) =>
  Effect.andThen(
    Effect.forEach(handles, (handle) => handle.exitStatus, { concurrency: "unbounded" }),
    Effect.never,
  )

/** The handle of the last command, which ends and feeds the whole pipeline. */
export const spawnPipeline = Effect.fnUntraced(function* (command: ChildProcess.PipedCommand, spawn: Spawn) {
  const { commands, pipeOptions } = flattenCommand(command)
  const handles = [yield* spawn(commands[0])]
  for (const [index, options] of pipeOptions.entries()) {
    const output = yield* outputFor(handles[index]!, commands[index]!, options)
    handles.push(yield* spawn(fedWith(commands[index + 1]!, output, options)))
  }
  const [first, last] = [handles[0]!, handles.at(-1)!]
  const earlier = handles.slice(0, -1)
  const ended = Effect.raceFirst(untilFailure(earlier), last.exitStatus)
  return makeHandle({
    ...last,
    stdin: first.stdin,
    exitStatus: ended,
    exitCode: Effect.andThen(ended, last.exitCode),
    kill: (options) =>
      Effect.forEach(handles.toReversed(), (handle) => Effect.ignore(handle.kill(options)), { discard: true }),
    unref: Effect.map(
      Effect.forEach(handles, (handle) => handle.unref),
      (rerefs) => Effect.forEach(rerefs, (reref) => reref, { discard: true }),
    ),
  })
})
