import { spawn } from "node:child_process"
import { once } from "node:events"
import { existsSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { temporaryFolder } from "../../git/testing/TestRepository.ts"
import * as ProcessLock from "./ProcessLock.ts"

/** Runs a module in a process of its own, with `attempt` at hand: it holds the lock during the work, or gives false. */
const otherProcess = (path: string, script: string) => {
  const prelude = `
    import { Effect } from ${JSON.stringify(import.meta.resolve("effect"))}
    import { tryHold } from ${JSON.stringify(new URL("./ProcessLock.ts", import.meta.url))}
    import { mkdirSync, rmdirSync } from "node:fs"
    const path = ${JSON.stringify(path)}
    const attempt = (work) => Effect.runPromise(Effect.scoped(Effect.tap(tryHold(path), (isHeld) => Effect.promise(async () => isHeld && work()))))
  `
  return spawn(process.execPath, ["--input-type=module", "-e", prelude + script], {
    stdio: ["ignore", "pipe", "inherit"],
  })
}

it.effect("never two processes hold the lock, and nothing is left of it", () =>
  Effect.gen(function* () {
    const path = join(yield* temporaryFolder, "locks", "a")
    const work = `
      for (let rounds = 0; rounds < 300; )
        if (await attempt(async () => { mkdirSync(path + ".held"); await null; rmdirSync(path + ".held") })) rounds++
    `
    const others = [1, 2, 3, 4].map(() => once(otherProcess(path, work), "exit"))
    const exits = yield* Effect.promise(() => Promise.all(others))
    assert.deepStrictEqual(
      exits.map(([code]) => code),
      [0, 0, 0, 0],
    )
    assert.isFalse(existsSync(path))
  }),
)

it.effect("the lock of a process that is killed is free at once", () =>
  Effect.gen(function* () {
    const path = join(yield* temporaryFolder, "a")
    const tryOnce = Effect.scoped(ProcessLock.tryHold(path))
    const holder = otherProcess(
      path,
      `await attempt(() => { console.log("held"); return new Promise((r) => setTimeout(r, 1e6)) })`,
    )
    yield* Effect.promise(() => once(holder.stdout, "data"))
    assert.isFalse(yield* tryOnce)
    holder.kill("SIGKILL")
    yield* Effect.promise(() => once(holder, "exit"))
    assert.isTrue(yield* tryOnce)
  }),
)
