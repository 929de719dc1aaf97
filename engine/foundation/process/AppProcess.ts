/** Runs other programs: their output with limits, or line by line. */
import { Context, type Duration, Effect, Layer, Schema, Stream } from "effect"
import * as ChildProcess from "effect/process/ChildProcess"
import * as CommandLine from "effect/process/CommandLine"
import type { ChildProcessHandle, ChildProcessSpawner } from "effect/process/ChildProcessSpawner"
import { asText } from "../error/errorFormat.ts"
import * as Spawner from "./ChildProcessSpawner.ts"
import { type CollectedBytes, collectBytes, makeByteCollector } from "./collectBytes.ts"
import { makeGlobalNode } from "../service/Node.ts"
import { serviceUse } from "../service/serviceUse.ts"
import { waitForAbort } from "./waitForAbort.ts"

/**
 * The one error of `run` and `runStream`. Only an exit code that `runStream` rejects fills
 * `exitCode` and `stderr`; a failed start, a timeout or an abort comes as `cause`.
 */
export class AppProcessError extends Schema.TaggedError<AppProcessError>()("AppProcessError", {
  command: Schema.String,
  exitCode: Schema.optionalKey(Schema.Int),
  stderr: Schema.optionalKey(Schema.String),
  cause: Schema.optionalKey(Schema.Defect()),
}) {
  /**
   * What the program wrote to standard error goes before the cause. Exit 4 with "broken\n" gives
   * "Command failed (exit 4): …: broken"; with neither text, the last colon is left out too.
   */
  override get message() {
    const cause = this.cause instanceof Error ? this.cause.message : asText(this.cause ?? "")
    const detail = this.stderr?.trim() || cause
    const exit = this.exitCode === undefined ? "" : ` (exit ${this.exitCode})`
    return `Command failed${exit}: ${this.command}${detail && `: ${detail}`}`
  }
}

export interface RunOptions {
  /** Written to the program's standard input, which is closed then. */
  readonly stdin?: string | Uint8Array | undefined
  /** Collects standard output and error as one, in the order in which they arrive. */
  readonly combineOutput?: boolean | undefined
  /**
   * Limits standard output, or the combined output with `combineOutput`.
   */
  readonly maxOutputBytes?: number | undefined
  /**
   * Has no effect with `combineOutput`, where standard error isn't collected separately.
   */
  readonly maxErrorBytes?: number | undefined
  /**
   * Covers the start of the program as well as the reading of its output.
   */
  readonly timeout?: Duration.Input | undefined
  readonly signal?: AbortSignal | undefined
}

export interface RunResult {
  readonly command: string
  readonly exitCode: number
  readonly stdout: Buffer
  readonly stderr: Buffer
  readonly stdoutTruncated: boolean
  readonly stderrTruncated: boolean
  /** With `combineOutput`, in place of the two others. */
  readonly output?: Buffer
  /**
   * With `combineOutput` this is the flag to look at: `stdout` and `stderr` are then empty and
   * their flags false.
   */
  readonly outputTruncated?: boolean
}

export interface StreamOptions {
  /** Any other exit code fails the stream after its last line. Without them, every code is fine. */
  readonly okExitCodes?: ReadonlyArray<number> | undefined
  /**
   * Mixes the lines of standard error into the stream. They are still recorded for the message of
   * a failure.
   */
  readonly includeStderr?: boolean | undefined
  /**
   * Limits only what a failure quotes, not the lines that the stream gives.
   */
  readonly maxErrorBytes?: number | undefined
  readonly signal?: AbortSignal | undefined
}

type Spawns = Context.Service.Shape<typeof ChildProcessSpawner>

/** Everything that the spawner offers, and these. A child never outlives the call that started it. */
export interface Interface extends Spawns {
  /** An exit code other than 0 is a result like any other. */
  readonly run: (command: ChildProcess.Command, options?: RunOptions) => Effect.Effect<RunResult, AppProcessError>
  /** The lines of the output that are not empty. */
  readonly runStream: (command: ChildProcess.Command, options?: StreamOptions) => Stream.Stream<string, AppProcessError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/AppProcess") {}

/**
 * Text for messages and results only. A pipeline is described from both its sides, as "a | b",
 * however deeply it is nested.
 */
const describe = (command: ChildProcess.Command): string =>
  command._tag === "PipedCommand"
    ? `${describe(command.left)} | ${describe(command.right)}`
    : CommandLine.display([command.command, ...command.args])

/**
 * An error that already names the command, such as the timeout's, passes unchanged instead of
 * being wrapped a second time.
 */
const wrapFailure = (command: ChildProcess.Command) => (cause: unknown) =>
  cause instanceof AppProcessError ? cause : new AppProcessError({ command: describe(command), cause })

const failure = (command: ChildProcess.Command, message: string) =>
  Effect.fail(new AppProcessError({ command: describe(command), cause: new Error(message) }))

/**
 * Makes a new command with the text as its input and leaves the given one as it was. A pipeline is
 * refused before anything starts.
 */
const withStdin = (command: ChildProcess.Command, text: string | Uint8Array | undefined) => {
  // Only undefined keeps the input that the command brings along. An empty string replaces it with
  // an empty input.
  if (text === undefined) return Effect.succeed(command)
  if (command._tag === "PipedCommand")
    return failure(command, "stdin option only supports StandardCommand; received PipedCommand")
  const stdin = Stream.make(typeof text === "string" ? Buffer.from(text) : text)
  return Effect.succeed(ChildProcess.make(command.command, command.args, { ...command.options, stdin }))
}

/**
 * Stands in for an output that isn't collected by itself, so that `run` can build its result the
 * same way in both modes.
 */
const none = { bytes: Buffer.alloc(0), truncated: false }

/**
 * Everything must run at once. A program blocks when a pipe that nobody reads is full, so waiting
 * for the exit code first, or for one output after the other, could last for ever. Without
 * `combineOutput`, `all` is undefined, which tells `run` to leave out the combined fields.
 */
const collect = (handle: ChildProcessHandle, { combineOutput, maxOutputBytes, maxErrorBytes }: RunOptions) =>
  Effect.all(
    {
      exitCode: handle.exitCode,
      stdout: combineOutput ? Effect.succeed(none) : collectBytes(handle.stdout, maxOutputBytes),
      stderr: combineOutput ? Effect.succeed(none) : collectBytes(handle.stderr, maxErrorBytes),
      all: combineOutput ? collectBytes(handle.all, maxOutputBytes) : Effect.undefined,
    },
    { concurrency: "unbounded" },
  )

/**
 * The error type widens to `unknown` because an abort may carry any reason; `wrapFailure` turns it
 * into an `AppProcessError` afterwards.
 */
const limited =
  (command: ChildProcess.Command, { timeout, signal }: RunOptions) =>
  <A, E, R>(work: Effect.Effect<A, E, R>): Effect.Effect<A, unknown, R> => {
    const timed =
      timeout === undefined
        ? work
        : Effect.timeoutOrElse(work, { duration: timeout, orElse: () => failure(command, "Timed out") })
    // Whichever settles first wins and the other is interrupted. Interrupting the work closes the
    // scope inside it, and that ends the program.
    return signal ? Effect.raceFirst(timed, waitForAbort(signal)) : timed
  }

/**
 * An empty list counts as no list, so it accepts every code.
 */
const isExpected = (exitCode: number, { okExitCodes = [] }: StreamOptions) =>
  okExitCodes.length === 0 || okExitCodes.includes(exitCode)

/**
 * Decodes the collected bytes in one go, so a character split between two chunks stays whole. Only
 * the byte limit can cut one at the end.
 */
const exitFailure = (command: ChildProcess.Command, exitCode: number, stderr: CollectedBytes) =>
  new AppProcessError({ command: describe(command), exitCode, stderr: stderr.bytes.toString("utf8") })

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const spawner = yield* Spawner.Service

    const run = Effect.fn("AppProcess.run")(function* (command: ChildProcess.Command, options: RunOptions = {}) {
      // The order matters. `Effect.scoped` lies inside `limited`, so a timeout or an abort also
      // ends the program, and `wrapFailure` comes last to catch the failures of every step before
      // it.
      const { exitCode, stdout, stderr, all } = yield* withStdin(command, options.stdin).pipe(
        Effect.flatMap(spawner.spawn),
        Effect.flatMap((handle) => collect(handle, options)),
        Effect.scoped,
        limited(command, options),
        Effect.mapError(wrapFailure(command)),
      )
      return {
        command: describe(command),
        exitCode,
        stdout: stdout.bytes,
        stderr: stderr.bytes,
        stdoutTruncated: stdout.truncated,
        stderrTruncated: stderr.truncated,
        ...(all && { output: all.bytes, outputTruncated: all.truncated }),
      }
    })

    // The program starts when the stream is run, not when this is called. `Stream.unwrap` ties its
    // scope to the stream, so a consumer that stops early ends the program too.
    const runStream = (command: ChildProcess.Command, options: StreamOptions = {}) =>
      Effect.gen(function* () {
        const handle = yield* spawner.spawn(command)
        const errors = makeByteCollector(options.maxErrorBytes)
        const stderr = Stream.tap(handle.stderr, (chunk) => Effect.sync(() => errors.add(chunk)))
        // Someone has to read standard error even if the caller doesn't want it: a full pipe would
        // block the program, and a failure would have nothing to quote.
        if (!options.includeStderr) yield* Effect.forkScoped(Stream.runDrain(stderr))
        // The spawner holds the exit code back until the readers of the output are done, so the
        // collected errors are complete when the failure is made.
        const checked = Effect.flatMap(handle.exitCode, (exitCode) =>
          isExpected(exitCode, options) ? Effect.void : Effect.fail(exitFailure(command, exitCode, errors.result())),
        )
        // Decoding comes before splitting because a chunk may end within a character. The check of
        // the exit code is appended last and gives no line, so a failure arrives only after all
        // the output.
        return (options.includeStderr ? Stream.merge(handle.stdout, stderr) : handle.stdout).pipe(
          Stream.decodeText(),
          Stream.splitLines,
          Stream.filter((line) => line !== ""),
          Stream.concat(Stream.fromEffectDrain(checked)),
        )
      }).pipe(
        Stream.unwrap,
        (lines) => (options.signal ? Stream.interruptWhen(lines, waitForAbort(options.signal)) : lines),
        Stream.mapError(wrapFailure(command)),
      )

    // The spawner's own methods, such as `spawn` and `string`, are passed on as they are; their
    // failures aren't wrapped in `AppProcessError`.
    return Service.of({ ...spawner, run, runStream })
  }),
)

export const node = makeGlobalNode({ service: Service, layer, deps: [Spawner.node] })

export const use = serviceUse(Service)
