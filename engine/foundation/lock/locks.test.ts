import { assert, describe, it } from "@effect/vitest"
import { Deferred, Effect, Exit, Fiber, Layer } from "effect"
import { spawn } from "node:child_process"
import { once } from "node:events"
import { existsSync } from "node:fs"
import { appendFile, mkdir, mkdtemp, readFile, rm, stat, utimes, writeFile } from "node:fs/promises"
import { tmpdir } from "node:os"
import { rejects } from "node:assert/strict"
import { dirname, join } from "node:path"
import { text } from "node:stream/consumers"
import { afterAll, beforeAll, vi } from "vitest"
import * as EffectFlock from "./EffectFlock.ts"
import * as Flock from "./Flock.ts"
import * as FSUtil from "../filesystem/FSUtil.ts"
import * as Global from "../environment/Global.ts"
import * as LayerNode from "../service/LayerNode.ts"
import * as LockDirectory from "./LockDirectory.ts"

const quick = { staleMs: 60_000, timeoutMs: 60_000, baseDelayMs: 5, maxDelayMs: 20 }

let root: string
beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), "locks-"))
})
afterAll(() => rm(root, { recursive: true }))

const locks = (timings: LockDirectory.Timings = quick) =>
  EffectFlock.layerOf(timings).pipe(Layer.provide(LayerNode.compile(LayerNode.group([Global.node, FSUtil.node]))))

const withEffectLock = (key: string, body: () => Promise<unknown>, timings?: LockDirectory.Timings) =>
  Effect.runPromise(
    EffectFlock.Service.use((lock) => lock.withLock(Effect.promise(body), key, root)).pipe(
      Effect.provide(locks(timings)),
    ),
  )

/** Runs a module in a process of its own, with `Flock`, `root` and `options` at hand. */
const otherProcess = (script: string, options: Flock.Options) => {
  const prelude = `
    import * as Flock from ${JSON.stringify(new URL("./Flock.ts", import.meta.url))}
    import { appendFile } from "node:fs/promises"
    const root = ${JSON.stringify(root)}
    const options = ${JSON.stringify({ ...options, dir: root })}
  `
  return spawn(process.execPath, ["--input-type=module", "-e", prelude + script], { stdio: ["ignore", "pipe", "pipe"] })
}

const finished = async (child: ReturnType<typeof otherProcess>) => {
  const [errors] = await Promise.all([text(child.stderr!), once(child, "exit")])
  assert.strictEqual(child.exitCode, 0, errors)
}

describe("locks between processes", () => {
  it("two never hold the same lock, whichever door they came through", async () => {
    const rounds = 10
    const others = [1, 2, 3].map(() =>
      otherProcess(
        `for (let round = 0; round < ${rounds}; round++)
          await Flock.withLock("shared", async () => {
            await appendFile(root + "/log", "in ")
            await appendFile(root + "/log", "out ")
          }, options)`,
        quick,
      ),
    )
    for (let round = 0; round < rounds; round++)
      await withEffectLock("shared", async () => {
        await appendFile(join(root, "log"), "in ")
        await appendFile(join(root, "log"), "out ")
      })
    await Promise.all(others.map(finished))
    assert.strictEqual(await readFile(join(root, "log"), "utf8"), "in out ".repeat(4 * rounds))
  })

  it("locks can be taken after somebody has removed the folder of all", async () => {
    const folder = join(root, "removed")
    const take = EffectFlock.Service.use((lock) => lock.withLock(Effect.void, "key", folder))
    const remove = Effect.promise(() => rm(folder, { recursive: true }))
    await Effect.runPromise(take.pipe(Effect.andThen(remove), Effect.andThen(take), Effect.provide(locks())))
  })

  it("a holder that was killed is replaced once its heartbeat has lapsed, and not before", async () => {
    const staleMs = 1000
    const holder = otherProcess(
      `await Flock.acquire("killed", options); console.log("held"); setInterval(() => {}, 1e5)`,
      {
        staleMs,
      },
    )
    await once(holder.stdout!, "data")
    const directory = LockDirectory.directoryFor(root, "killed")
    holder.kill("SIGKILL")
    await once(holder, "exit")
    const { mtimeMs } = await stat(join(directory, "heartbeat"))
    const order: Array<string> = []
    await Promise.all([
      withEffectLock("killed", async () => order.push("in", "out"), { ...quick, staleMs }),
      Flock.withLock("killed", () => order.push("in", "out"), { ...quick, dir: root }),
    ])
    assert.isAbove(Date.now() - mtimeMs, staleMs)
    assert.deepStrictEqual(order, ["in", "out", "in", "out"])
    assert.isFalse(existsSync(directory))
  })
})

it("a brief lock whose holder was killed is free again within seconds", async () => {
  const directory = LockDirectory.directoryFor(root, "brief")
  await LockDirectory.tryAcquire(directory, 60_000)
  const begun = performance.now()
  const take = EffectFlock.Service.use((lock) => lock.brief.withLock(Effect.void, "brief", root))
  await Effect.runPromise(Effect.provide(take, locks()))
  assert.isBelow(performance.now() - begun, 15_000)
})

/** Another attempt, when the holder has had the time for a heartbeat. */
const tryLater = async (directory: string) => {
  const later = performance.now() + 31_000
  const clock = vi.spyOn(performance, "now").mockReturnValue(later)
  try {
    return await LockDirectory.tryAcquire(directory, 60_000)
  } finally {
    clock.mockRestore()
  }
}

const backdate = async (path: string, seconds: number) => {
  const time = new Date(Date.now() + seconds * 1000)
  await utimes(path, time, time)
}

describe("a lock that is there already", () => {
  it.each([
    { state: "fresh heartbeat, old directory", heartbeat: -50, directory: -900, free: false },
    { state: "lapsed heartbeat", heartbeat: -61, directory: 0, free: true },
    { state: "heartbeat of a clock that runs ahead", heartbeat: 900, directory: -900, free: false },
    { state: "lapsed metadata without heartbeat", meta: -61, directory: 0, free: true },
    { state: "nothing but an old directory", directory: -61, free: true },
    { state: "nothing but a new directory", directory: -50, free: false },
    { state: "lapsed, but being broken by somebody else", heartbeat: -61, breaker: -50, directory: 0, free: false },
  ])("$state: free $free", async ({ state, free, directory: age, heartbeat, meta, breaker }) => {
    const directory = LockDirectory.directoryFor(root, state)
    await mkdir(directory)
    for (const [file, seconds] of Object.entries({ heartbeat, "meta.json": meta }))
      if (seconds !== undefined) {
        await writeFile(join(directory, file), "")
        await backdate(join(directory, file), seconds)
      }
    await backdate(directory, age)
    if (breaker !== undefined) {
      await mkdir(`${directory}.breaker`)
      await backdate(`${directory}.breaker`, breaker)
    }
    assert.isUndefined(await LockDirectory.tryAcquire(directory, 60_000))
    assert.strictEqual((await tryLater(directory)) !== undefined, free)
    assert.strictEqual(existsSync(`${directory}.breaker`), breaker !== undefined)
  })

  it("stays its holder's after the machine has slept", async () => {
    const directory = LockDirectory.directoryFor(root, "slept")
    const held = (await LockDirectory.tryAcquire(directory, 60_000)) as LockDirectory.Held
    await backdate(join(directory, "heartbeat"), -3600)
    assert.isUndefined(await LockDirectory.tryAcquire(directory, 60_000))
    await LockDirectory.touch(held)
    assert.isUndefined(await tryLater(directory))
  })
})

describe("holding a lock", () => {
  const doors = [
    {
      door: "Flock",
      hold: (key: string, body: () => Promise<unknown>, timings: LockDirectory.Timings) =>
        Flock.withLock(key, body, { ...timings, dir: root }),
    },
    { door: "EffectFlock", hold: withEffectLock },
  ]

  it.each(doors)("$door keeps the heartbeat fresh", async ({ door, hold }) => {
    const heartbeat = join(LockDirectory.directoryFor(root, door), "heartbeat")
    await hold(
      door,
      async () => {
        await utimes(heartbeat, 0, 0)
        await vi.waitFor(async () => assert.isAbove((await stat(heartbeat)).mtimeMs, 1e12), { timeout: 20_000 })
      },
      { ...quick, staleMs: 300 },
    )
  })

  it.each(doors)("$door doesn't release what somebody else has taken over", async ({ door, hold }) => {
    const key = `${door} taken over`
    const meta = join(LockDirectory.directoryFor(root, key), "meta.json")
    const takeOver = (content: string) => () => writeFile(meta, content)
    const other = { token: "other", pid: 1, hostname: "h", createdAt: "2026-01-01T00:00:00.000Z" }
    const failed = (content: string) =>
      hold(key, takeOver(content), quick).then(
        () => "released",
        (error: Error) => error.message,
      )
    assert.match(await failed(JSON.stringify(other)), /token mismatch/)
    assert.strictEqual(await readFile(meta, "utf8"), JSON.stringify(other))
    await rm(dirname(meta), { recursive: true })
    assert.match(await failed("{"), /metadata invalid/)
  })
})

describe("waiting for a lock", () => {
  it("Flock waits longer each time", async () => {
    await using _ = await Flock.acquire("busy", { dir: root })
    const waits: Array<Flock.Wait> = []
    const abort = new AbortController()
    const onWait = (wait: Flock.Wait) => waits.push(wait) === 4 && abort.abort()
    const options = { dir: root, baseDelayMs: 10, maxDelayMs: 20, onWait, signal: abort.signal }
    await rejects(Flock.acquire("busy", options), { name: "AbortError" })
    for (const [index, { attempt, delay, waited }] of waits.entries()) {
      const nominal = [10, 17][index] ?? 20
      assert.strictEqual(attempt, index + 1)
      assert.approximately(delay, nominal, nominal * 0.3)
      assert.strictEqual(
        waited,
        waits.slice(0, index).reduce((sum, wait) => sum + wait.delay, 0),
      )
    }
  })

  it("Flock gives up with the key", async () => {
    await using _ = await Flock.acquire("busy", { dir: root })
    const message = "Timed out waiting for lock: busy"
    await rejects(Flock.acquire("busy", { dir: root, timeoutMs: 0 }), { message })
  })

  it("EffectFlock gives up with the key", async () => {
    await using _ = await Flock.acquire("busy", { dir: root })
    const failure = withEffectLock("busy", async () => {}, { ...quick, timeoutMs: 30 })
    await rejects(failure, { _tag: "LockTimeoutError", key: "busy" })
  })

  it("an abort ends the wait with its reason, and leaves nothing behind when it comes first", async () => {
    const reason = new Error("no longer needed")
    const nowhere = join(root, "nowhere")
    await rejects(Flock.acquire("x", { dir: nowhere, signal: AbortSignal.abort(reason) }), reason)
    assert.isFalse(existsSync(nowhere))
    await using _ = await Flock.acquire("busy", { dir: root })
    const abort = new AbortController()
    const onWait = () => setImmediate(() => abort.abort(reason))
    await rejects(Flock.acquire("busy", { dir: root, baseDelayMs: 60_000, onWait, signal: abort.signal }), reason)
  })

  it.live("an interrupted effect neither waits on nor keeps the lock", () =>
    Effect.gen(function* () {
      const holder = yield* Effect.promise(() => Flock.acquire("busy", { dir: root }))
      const waiting = yield* Deferred.make<void>()
      const onWait = () => Deferred.doneUnsafe(waiting, Exit.void)
      const waiter = yield* Effect.forkChild(
        Effect.scoped(Flock.effect("busy", { dir: root, baseDelayMs: 60_000, onWait })),
      )
      yield* Deferred.await(waiting)
      yield* Fiber.interrupt(waiter)
      yield* Effect.promise(holder.release)
      yield* Effect.scoped(Flock.effect("busy", { dir: root, timeoutMs: 0 }))
      assert.isFalse(existsSync(LockDirectory.directoryFor(root, "busy")))
    }),
  )

  it("reports both when the work and the release fail", async () => {
    const work = Flock.withLock(
      "both",
      async () => {
        await rm(LockDirectory.directoryFor(root, "both"), { recursive: true })
        throw new Error("work failed")
      },
      { dir: root },
    )
    const failure: SuppressedError = await work.catch((error: unknown) => error as SuppressedError)
    assert.match(failure.error.message, /Refusing to release: lock is compromised \(metadata missing\)/)
    assert.strictEqual(failure.suppressed.message, "work failed")
  })
})
