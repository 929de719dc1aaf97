/*
 * Runs real programs through the promise-based functions and checks their output, their failures
 * and how they end. Most scripts run in the Node that runs the tests; one needs `/bin/sh`. The
 * tests of aborting first wait for a sign of life from the program, so that the signal meets it in
 * a known state.
 */
import { assert, describe, it } from "@effect/vitest"
import { randomUUID } from "node:crypto"
import { once } from "node:events"
import { readFile, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { vi } from "vitest"
import * as Process from "./Process.ts"

const node = (script: string) => [process.execPath, "-e", script]

describe("Process", () => {
  it("splits the output into the lines that say something", async () => {
    assert.deepStrictEqual(await Process.lines(node(`process.stdout.write("a\\r\\n\\nb\\n")`)), ["a", "b"])
  })

  it("fails with the output of a program that failed, unless told not to", async () => {
    const argv = node(`console.log("out"); console.error(" why "); process.exitCode = 2`)
    const error = await Process.run(argv).catch((error: unknown) => error)
    assert.instanceOf(error, Process.RunFailedError)
    // The message trims " why " to "why", while the error's buffers keep the output untouched.
    assert.strictEqual(error.message, `Command failed with code 2: ${argv.join(" ")}\nwhy`)
    assert.strictEqual(error.stdout.toString(), "out\n")
    assert.strictEqual((await Process.run(argv, { nothrow: true })).code, 2)
  })

  it("reports a missing program as a result when told not to throw", async () => {
    const result = await Process.run(["no-such-program"], { nothrow: true })
    // No program ran, so code 1 is a substitute and the reason stands in for standard error.
    assert.deepStrictEqual([result.code, result.stdout.length], [1, 0])
    assert.match(result.stderr.toString(), /ENOENT/)
    assert.throws(() => Process.spawn([]), "Command is required")
  })

  it("lays variables over the engine's environment, or starts with none", async () => {
    const names = node("console.log(Object.keys(process.env).length, process.env.A)")
    assert.strictEqual((await Process.text(names, { env: null })).text, "0 undefined\n")
    // The pattern wants a count of two or more: a count of 1 would mean that `A` had replaced the
    // environment instead of joining it.
    assert.match((await Process.text(names, { env: { A: "b" } })).text, /^([2-9]|\d\d+) b\n$/)
  })

  it("ends a program that ignores the first signal after an abort", async () => {
    const abort = new AbortController()
    const child = Process.spawn(
      node(`process.on("SIGTERM", () => {}); console.log("up"); setInterval(() => {}, 1e5)`),
      {
        stdout: "pipe",
        abort: abort.signal,
        timeout: 20,
      },
    )
    // "up" shows that the handler is in place. An earlier abort would end the program with
    // SIGTERM.
    await once(child.stdout!, "data")
    abort.abort(new Error("enough"))
    // A signal leaves no exit code, and `exited` reports 1 instead.
    assert.strictEqual(await child.exited, 1)
    assert.strictEqual(child.signalCode, "SIGKILL")
    // With a signal that is already aborted, nothing is started and its reason is thrown at once.
    assert.throws(() => Process.spawn(node(""), { abort: abort.signal }), "enough")
  })

  it("doesn't wait after an abort for what the program has started", async () => {
    const abort = new AbortController()
    const started = join(tmpdir(), `process-${randomUUID()}`)
    // `sleep` inherits the output and would hold it open for a minute after the shell is gone.
    // `tee` sends its id both to the file, for this test, and to the output.
    const run = Process.text(["/bin/sh", "-c", `sleep 60 & echo $! | tee ${started}; wait`], {
      abort: abort.signal,
      nothrow: true,
    })
    const sleeper = await vi.waitUntil(async () => Number(await readFile(started, "utf8").catch(() => "")))
    abort.abort()
    const { code, text } = await run
    // The abort ended only the shell, so the sleeper has to be ended here.
    process.kill(sleeper)
    await rm(started)
    assert.deepStrictEqual([code, text], [1, `${sleeper}\n`])
  })

  it("stops a child, also one that has ended", async () => {
    const child = Process.spawn(node("setInterval(() => {}, 1e5)"))
    await Process.stop(child)
    // `stop` sends the signal without waiting for the end, so the second call needs this wait to
    // meet a child that has ended.
    await child.exited
    await Process.stop(child)
    assert.strictEqual(child.signalCode, "SIGTERM")
  })
})
