import { spawn } from "node:child_process"
import { once } from "node:events"
import { globSync, rmSync } from "node:fs"
import { join } from "node:path"
import { expect, it, onTestFinished } from "vitest"
import { oneAtATime } from "./oneAtATime.ts"
import { root } from "./step.ts"

const name = `test-${process.pid}`

/** Holds the lock for as long as it lives. */
const holder = `
  import { oneAtATime } from ${JSON.stringify(join(import.meta.dirname, "oneAtATime.ts"))}
  await oneAtATime("${name}", () => new Promise((done) => setInterval(() => console.log("working", done), 10)))`

it("work of one name waits for that of another process, and takes over when that is killed", async () => {
  const other = spawn(process.execPath, ["--input-type=module", "--eval", holder])
  onTestFinished(() => {
    other.kill("SIGKILL")
    for (const lock of globSync(`.cache/locks/${name}*`, { cwd: root })) rmSync(join(root, lock))
  })
  await once(other.stdout, "data")
  let mayBegin = false
  const work = oneAtATime(name, async () => mayBegin)
  await oneAtATime(`${name}-other`, async () => {})
  mayBegin = true
  other.kill("SIGKILL")
  expect(await work).toBe(true)
})
