/*
 * Starts real programs through the service and checks what comes back: collected results from
 * `run`, lines from `runStream`, and raw handles from the spawner's own methods. Scripts run in
 * Node or `/bin/sh`, so the suite needs a POSIX system. Where a test asks what outlives a command,
 * the script reports the process id of a sleeper through a file or its output, and the helpers
 * below probe that id until the process is gone.
 */
import { assert, describe, layer } from "@effect/vitest"
import { Effect, Fiber, Schedule, Stream } from "effect"
import * as PlatformError from "effect/PlatformError"
import * as ChildProcess from "effect/process/ChildProcess"
import { mkdtemp, readFile, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { vi } from "vitest"
import * as AppProcess from "./AppProcess.ts"
import * as LayerNode from "../service/LayerNode.ts"

const node = (script: string, options?: ChildProcess.CommandOptions) =>
  ChildProcess.make(process.execPath, ["-e", script], options ?? {})

const shell = (script: string, options?: ChildProcess.CommandOptions) =>
  ChildProcess.make("/bin/sh", ["-c", script], options ?? {})

const abortController = () => new AbortController()

/**
 * Signal 0 delivers nothing. The call only checks that the process exists, and throws when it
 * doesn't.
 */
const isAlive = (pid: number) => {
  try {
    process.kill(pid, 0)
    return true
  } catch {
    return false
  }
}

/**
 * A killed process vanishes a little later, hence the polling. It has no limit of its own: if the
 * process survives, the test runs into its timeout.
 */
const untilGone = (pid: number) =>
  Effect.sync(() => isAlive(pid)).pipe(
    Effect.repeat({ while: (alive) => alive, schedule: Schedule.spaced("10 millis") }),
  )

const temporaryFolder = Effect.acquireRelease(
  Effect.promise(() => mkdtemp(join(tmpdir(), "process-"))),
  (folder) => Effect.promise(() => rm(folder, { recursive: true })),
)

// Without the test services the clock is the real one. On a simulated clock, the timeouts and the
// polling here would stand still.
layer(LayerNode.compile(AppProcess.node), { excludeTestServices: true })("AppProcess", (it) => {
  describe("run", () => {
    it.effect("returns both outputs and the exit code, whatever it is", () =>
      Effect.gen(function* () {
        const { run } = yield* AppProcess.Service
        // Setting `exitCode` lets Node finish the piping before it ends; `process.exit` could cut
        // the output off.
        const script = `process.stdin.pipe(process.stdout); console.error("oops"); process.exitCode = 3`
        const result = yield* run(node(script), { stdin: "héllo" })
        assert.deepInclude(result, { exitCode: 3, stdoutTruncated: false, stderrTruncated: false })
        assert.strictEqual(result.stdout.toString(), "héllo")
        assert.strictEqual(result.stderr.toString(), "oops\n")
      }),
    )

    it.effect("keeps the first bytes of a long output, and reads it to the end", () =>
      Effect.gen(function* () {
        const { run } = yield* AppProcess.Service
        // The callback runs once all 3,000,000 bytes have left the program, far more than a pipe
        // holds. So "written" appears only if reading goes on after the 10 bytes that are kept.
        const long = node(`process.stdout.write("a".repeat(3e6), () => console.error("written"))`)
        const result = yield* run(long, { maxOutputBytes: 10 })
        assert.strictEqual(result.stdout.toString(), "a".repeat(10))
        assert.isTrue(result.stdoutTruncated)
        assert.strictEqual(result.stderr.toString(), "written\n")
        const combined = yield* run(long, { combineOutput: true, maxOutputBytes: 10 })
        // Standard output isn't collected by itself here, so its own flag stays false although the
        // combined output was cut.
        assert.deepInclude(combined, { outputTruncated: true, stdoutTruncated: false })
        assert.lengthOf(combined.output!, 10)
      }),
    )

    it.effect("ends the program and all that it started when the caller aborts or the time is up", () =>
      Effect.gen(function* () {
        const { run } = yield* AppProcess.Service
        const abort = abortController()
        const file = join(yield* temporaryFolder, "pid")
        // The ignored TERM is inherited by `sleep`, so neither process yields to the first signal.
        // The 50 milliseconds replace the spawner's grace of 5 seconds.
        const stubborn = shell(`trap "" TERM; sleep 60 & echo $! > ${file}; wait; wait`, {
          forceKillAfter: "50 millis",
        })
        const running = yield* Effect.forkChild(Effect.flip(run(stubborn, { signal: abort.signal })))
        // A missing or still empty file gives `Number("")`, which is 0, so the wait goes on until
        // the id has been written.
        const pid = yield* Effect.promise(() =>
          vi.waitUntil(async () => Number(await readFile(file, "utf8").catch(() => ""))),
        )

        const reason = new Error("changed my mind")
        abort.abort(reason)
        assert.strictEqual((yield* Fiber.join(running)).cause, reason)
        yield* untilGone(pid)

        const late = yield* Effect.flip(run(shell("sleep 60"), { timeout: "20 millis" }))
        assert.strictEqual(late.message, "Command failed: /bin/sh -c 'sleep 60': Timed out")
      }),
    )

    it.effect("fails for what can't start, and for what a signal ended", () =>
      Effect.gen(function* () {
        const { run } = yield* AppProcess.Service
        const missing = yield* Effect.flip(run(ChildProcess.make("no-such-program", ["x"])))
        assert.match(missing.message, /^Command failed: no-such-program x: .*ENOENT/)
        // `$$` is the shell's own id. A program ended by a signal has no exit code to return, so
        // the run fails.
        const killed = yield* Effect.flip(run(shell("kill -9 $$")))
        assert.match(killed.message, /Process interrupted due to receipt of signal: 'SIGKILL'/)
        const piped = yield* Effect.flip(run(ChildProcess.pipeTo(shell("echo a"), shell("cat")), { stdin: "text" }))
        assert.match(piped.message, /stdin option only supports StandardCommand; received PipedCommand/)
      }),
    )

    it.effect("passes the output of one program to the next", () =>
      Effect.gen(function* () {
        const { run } = yield* AppProcess.Service
        const result = yield* run(
          ChildProcess.pipeTo(shell("echo out; echo err >&2"), shell("tr a-z A-Z"), { from: "stderr" }),
        )
        assert.strictEqual(result.stdout.toString(), "ERR\n")
        // `yes` never stops by itself. The run can return only if the end of `head`, after the
        // four bytes "y\ny\n", is enough to finish the pipeline.
        const endless = ChildProcess.pipeTo(shell("yes; echo $? >&2"), shell("head -c 4"))
        assert.strictEqual((yield* run(endless)).stdout.toString(), "y\ny\n")
        // Input that can't be read must fail the whole pipeline, even though the error arises at
        // its first program.
        const unreadable = Stream.fail(PlatformError.badArgument({ module: "test", method: "read" }))
        const starved = ChildProcess.pipeTo(shell("cat", { stdin: unreadable }), shell("cat"))
        assert.match((yield* Effect.flip(run(starved))).message, /read/)
      }),
    )
  })

  describe("runStream", () => {
    it.effect("gives lines as they come, and fails after the last one", () =>
      Effect.gen(function* () {
        const { runStream } = yield* AppProcess.Service
        // The output holds an empty line, which is dropped, and a last line without a line break,
        // which still counts.
        const command = shell(`printf 'one\\n\\ntwo'; echo broken >&2; exit 4`)
        const lines: Array<string> = []
        const failure = yield* runStream(command, { okExitCodes: [0, 1] }).pipe(
          Stream.runForEach((line) => Effect.sync(() => lines.push(line))),
          Effect.flip,
        )
        assert.deepStrictEqual(lines, ["one", "two"])
        assert.deepInclude(failure, { exitCode: 4, stderr: "broken\n" })
        assert.match(failure.message, /^Command failed \(exit 4\): .*: broken$/)
        const complete = shell("echo one; echo two >&2")
        // The two outputs are separate pipes, so the order between their lines isn't fixed.
        assert.sameMembers(yield* Stream.runCollect(runStream(complete, { includeStderr: true })), ["one", "two"])
      }),
    )
  })

  describe("spawn", () => {
    it.effect("the exit code is known once the output is read", () =>
      Effect.gen(function* () {
        const { spawn } = yield* AppProcess.Service
        let length = 0
        const handle = yield* spawn(node(`process.stdout.write("a".repeat(2e6))`))
        // The delay for each chunk makes the reader slow, so that the program's end could overtake
        // it.
        const reader = yield* Effect.forkScoped(
          Stream.runForEach(handle.all, (chunk) =>
            Effect.delay(
              Effect.sync(() => (length += chunk.length)),
              "1 millis",
            ),
          ),
        )
        // Lets the reader begin, and so be counted, before the exit code is asked for.
        yield* Effect.yieldNow
        assert.strictEqual(yield* handle.exitCode, 0)
        assert.strictEqual(length, 2e6)
        yield* Fiber.interrupt(reader)
      }),
    )

    it.effect("leaves the background of a command alone that ended well, and clears that of one that failed", () =>
      Effect.gen(function* () {
        const { string } = yield* AppProcess.Service
        // The sleeper's own output goes to `/dev/null`; otherwise it would hold the pipe open and
        // reading would last as long as it does.
        const sleeper = "sleep 60 >/dev/null 2>&1 & echo $!"
        const startSleeper = (exit: number) => shell(`${sleeper}; exit ${exit}`)
        // `cat` ends well in both cases, so with exit 1 it is the first program's failure that
        // must clear the sleeper.
        const inPipeline = (exit: number) => ChildProcess.pipeTo(startSleeper(exit), shell("cat"))
        // The system closes the output of a program before it tells of its end.
        const endingLate = (exit: number) => shell(`${sleeper}; exec >&- 2>&-; sleep 0.2; exit ${exit}`)
        const lateInPipeline = (exit: number) => ChildProcess.pipeTo(endingLate(exit), shell("cat"))
        for (const start of [startSleeper, inPipeline, endingLate, lateInPipeline]) {
          const kept = Number(yield* string(start(0)))
          assert.isTrue(isAlive(kept))
          // Nothing else ends the sleeper that was kept, so the test does.
          process.kill(kept)
          yield* untilGone(Number(yield* string(start(1))))
        }
      }),
    )
  })
})
