/*
 * Tries the logs on real files, from the first line of a run to the removal of old runs. Each test
 * has an application of its own, whose user-data folder takes the logs. The later tests start a
 * second Node process through `program`, because they take away its console or terminal or let it
 * crash, and then read what it left on the disk.
 */
import { execFile, spawn } from "node:child_process"
import { once } from "node:events"
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, truncateSync, utimesSync } from "node:fs"
import { join } from "node:path"
import { expect, it, onTestFinished } from "vitest"
import { pythonExecutable } from "../../runtime/testing/pythonExecutable.ts"
import { testApplication } from "../testing/testApplication.ts"
import { MAX_LOG_FILE_SIZE, safeLogName } from "./appendToLog.ts"
import { initLogging } from "./initLogging.ts"
import { currentLogRunDirectory, logsRoot, write } from "./runLog.ts"

const day = 24 * 60 * 60 * 1000

it("each scope has a file of its own in the folder of the run, from the start of logging on", () => {
  using application = testApplication()
  write("window", "too early")
  expect(readdirSync(application.userData)).toEqual([])
  const logger = initLogging()
  logger.error("no project", { id: 3 })
  write("wsl:Ubuntu 22", "started")
  const folder = currentLogRunDirectory() ?? ""
  expect(folder).toMatch(/logs[\\/]\d{8}T\d{6}$/)
  // The colon and the space can't stay in the file name; both become underscores.
  expect(readdirSync(folder)).toEqual(["main.log", "wsl_Ubuntu_22.log"])
  expect(readFileSync(join(folder, "main.log"), "utf8")).toMatch(/ error +main +no project +id=3\n$/)
  expect(safeLogName("")).toBe("main")
})

it("a full log is set aside, and nothing fails when the folder is gone", () => {
  using _application = testApplication()
  initLogging()
  const folder = currentLogRunDirectory() ?? ""
  write("server", "old")
  // Stretches the file to the limit without logging that much, so that the next write finds it
  // full.
  truncateSync(join(folder, "server.log"), MAX_LOG_FILE_SIZE)
  write("server", "new")
  expect(readFileSync(join(folder, "server.old.log")).length).toBe(MAX_LOG_FILE_SIZE)
  expect(readFileSync(join(folder, "server.log"), "utf8")).toMatch(/new\n$/)
  // The message alone is as long as the limit, so its line exceeds it even in an empty log. It
  // must be written all the same.
  write("renderer", "x".repeat(MAX_LOG_FILE_SIZE))
  expect(existsSync(join(folder, "renderer.log"))).toBe(true)
  rmSync(folder, { recursive: true })
  expect(() => write("server", "lost")).not.toThrow()
})

it("a start removes the logs of runs that ended more than a week ago, and of no run that still goes on", () => {
  using _application = testApplication()
  // Only the modification time, the last argument, counts for the cleanup.
  const age = (folder: string, days: number) => utimesSync(folder, new Date(), new Date(Date.now() - days * day))
  const run = (name: string, days: number) => {
    const folder = join(logsRoot(), name)
    mkdirSync(join(folder, "more"), { recursive: true })
    // Comes after the inner folder is made, since making that would set the modification time to
    // now again.
    age(folder, days)
    return folder
  }
  // 8 and 6 days lie on either side of the limit of 7. The dates in the names play no part.
  const [old, recent] = [run("20260101T000000", 8), run("20260103T000000", 6)]
  initLogging()
  expect([old, recent].map((folder) => existsSync(folder))).toEqual([false, true])

  // The cleanup makes no exception for the current run. The folder looks 9 days old here, so the
  // write has to renew its time, or the second start would remove it.
  const running = currentLogRunDirectory() ?? ""
  age(running, 9)
  write("main", "still here")
  initLogging()
  expect(existsSync(running)).toBe(true)
})

/**
 * Arguments for Node that run a script given as text. Such a script has no file of its own to
 * resolve imports from, hence the absolute URLs. `script` comes last and can use `logger`; the
 * user-data folder arrives in the variable `FOLDER`.
 */
const program = (script: string) => [
  "--input-type=module",
  "--eval",
  `import { setApplication } from ${JSON.stringify(new URL("../application.ts", import.meta.url).href)}
   import { initLogging } from ${JSON.stringify(new URL("./initLogging.ts", import.meta.url).href)}
   import { initCrashReporter } from ${JSON.stringify(new URL("./crashReporter.ts", import.meta.url).href)}
   setApplication({ userData: process.env.FOLDER })
   const logger = initLogging()
   ${script}`,
]

it("logging goes on when nobody reads the console any more", async () => {
  using application = testApplication()
  // A broken pipe is reported only after the write that met it, so "done" is logged a turn later,
  // when that error could already have ended the process. Disconnecting closes the channel to the
  // test, which would otherwise keep the child alive.
  const script = `
    process.on("message", () => {
      logger.log("nobody reads this")
      setImmediate(() => { logger.log("done"); process.disconnect() })
    })
    process.send("ready")`
  const child = spawn(process.execPath, program(script), {
    env: { ...process.env, FOLDER: application.userData },
    stdio: ["ignore", "pipe", "inherit", "ipc"],
  })
  onTestFinished(() => void child.kill())
  await once(child, "message")
  // The child has said "ready" and waits for a message, so the pipe is surely closed before it
  // logs.
  child.stdout?.destroy()
  child.send("go on")
  expect(await once(child, "exit")).toEqual([0, null])
  const [run = ""] = readdirSync(logsRoot())
  expect(readFileSync(join(logsRoot(), run, "main.log"), "utf8")).toMatch(/done\n$/)
})

// Windows has neither Python's `pty` nor a hangup signal from a closing terminal.
it.skipIf(process.platform === "win32")("an application that outlives its terminal goes on logging", async () => {
  using application = testApplication()
  // The interval keeps the process alive until the hangup. "ready" goes to the terminal too, where
  // the Python script waits for its first byte; by then the signal handler is in place.
  const script = `
    process.on("SIGHUP", () => {
      logger.log("nobody reads this")
      setTimeout(() => { logger.log("done"); process.exit() }, 1)
    })
    setInterval(() => {}, 1_000)
    logger.log("ready")`
  // Starts it in a terminal, and closes that.
  const terminal = `
import os, pty, sys
child, terminal = pty.fork()
if child == 0: os.execv(sys.argv[1], sys.argv[1:])
os.read(terminal, 1)
os.close(terminal)
sys.exit(os.waitpid(child, 0)[1] != 0)`
  const env = { ...process.env, FOLDER: application.userData }
  // With `-c`, Python puts the arguments after the script from `sys.argv[1]` on, so Node's path
  // comes first there. Python exits with 0 only if Node did.
  const child = spawn(pythonExecutable, ["-c", terminal, process.execPath, ...program(script)], {
    env,
    stdio: "inherit",
  })
  onTestFinished(() => void child.kill())
  expect(await once(child, "exit")).toEqual([0, null])
  const [run = ""] = readdirSync(logsRoot())
  expect(readFileSync(join(logsRoot(), run, "main.log"), "utf8")).toMatch(/done\n$/)
})

it("a crash leaves a report behind that holds nothing of the environment", async () => {
  using application = testApplication()
  const env = { ...process.env, FOLDER: application.userData, SOME_API_KEY: "sk-quite-secret" }
  // Thrown from a timer, the error has no caller that could catch it.
  const crash = program(`initCrashReporter(); setTimeout(() => { throw new Error("out of order") })`)
  // `resolve` also takes the error of a failed exit, which is what a crash gives.
  await new Promise((resolve) => execFile(process.execPath, crash, { env }, resolve))
  const folder = join(application.userData, "Crashpad")
  const reports = readdirSync(folder).map((name) => readFileSync(join(folder, name), "utf8"))
  expect(reports).toEqual([expect.stringContaining("out of order")])
  expect(reports.join()).not.toContain("sk-quite-secret")
})
