import { assert, describe, it } from "@effect/vitest"
import { Effect, Fiber, Layer, Logger } from "effect"
import { TestClock } from "effect/testing"
import { rmSync } from "node:fs"
import { join, relative } from "node:path"
import { vi } from "vitest"
import { engineServices } from "../../app/testing/engineServices.ts"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import * as Vcs from "../../git/Vcs.ts"
import * as InstanceStore from "../../project/InstanceStore.ts"
import { openFolder, openRepository } from "../../project/testing/openFolder.ts"
import * as Ignore from "./Ignore.ts"
import type { NativeWatcher } from "./nativeWatcher.ts"
import { protectedFolders } from "./Protected.ts"
import { SUBSCRIBE_TIMEOUT_MS, subscribeToChanges } from "./subscribeToChanges.ts"
import * as Watcher from "./Watcher.ts"

type Folder = Effect.Success<ReturnType<typeof openFolder>>

const withFlags = (flags: Readonly<Record<string, string>>) =>
  Effect.acquireRelease(
    Effect.sync(() => Object.entries(flags).forEach(([name, value]) => vi.stubEnv(name, value))),
    () => Effect.sync(() => vi.unstubAllEnvs()),
  )

const everything = { TESSARET_EXPERIMENTAL_FILEWATCHER: "true" }

/** Starts the watcher of a folder and gives what it says, without the folder's own path. */
const watching = Effect.fnUntraced(function* (folder: Folder) {
  const services = yield* Layer.build(engineServices([Watcher.node, EventV2.node], [folder.location])).pipe(
    Effect.provide(Logger.layer([])),
  )
  const heard: Array<string> = []
  const listen = EventV2.use.listen(({ type, data, location }) =>
    Effect.sync(() => {
      if (type !== "file.watcher.updated" || location?.directory !== folder.root) return
      heard.push(`${data.event} ${relative(folder.root, data.file)}`)
    }),
  )
  yield* Effect.provideContext(Effect.asVoid(listen), services)
  const hears = (event: string) => Effect.promise(() => vi.waitUntil(() => heard.includes(event), { timeout: 20_000 }))
  /** Subscriptions begin in the background. */
  const isReady = (name: string) =>
    Effect.promise(() =>
      vi.waitUntil(
        () => {
          folder.write({ [name]: `${Math.random()}` })
          return heard.some((event) => event.endsWith(` ${name}`))
        },
        { timeout: 20_000, interval: 100 },
      ),
    )
  return { heard, hears, isReady }
})

describe("the watcher", () => {
  it.live("tells of new, changed and deleted files, and not of what is ignored", () =>
    Effect.gen(function* () {
      yield* withFlags(everything)
      const folder = yield* openRepository({
        "src/a.ts": "",
        "a.txt": "a",
        "tessaret.json": `{ "watcher": { "ignore": ["private"] } }`,
      })
      const { heard, hears, isReady } = yield* watching(folder)
      yield* isReady("ready")
      folder.write({ "node_modules/a.js": "", "private/a": "", "src/a.log": "", "src/new.ts": "" })
      yield* hears("add src/new.ts")
      folder.write({ "a.txt": "b" })
      yield* hears("change a.txt")
      rmSync(folder.path("a.txt"))
      yield* hears("unlink a.txt")
      assert.deepStrictEqual(
        heard.filter((event) => /node_modules|private|log$/.test(event)),
        [],
      )
    }),
  )

  it.live("follows only HEAD unless it is asked for more", () =>
    Effect.gen(function* () {
      const folder = yield* openRepository({ "a.txt": "a" })
      const { heard, isReady } = yield* watching(folder)
      yield* isReady(".git/HEAD")
      folder.write({ "a.txt": "b", ".git/config": "" })
      heard.length = 0
      yield* isReady(".git/HEAD")
      assert.deepStrictEqual([...new Set(heard.map((event) => event.split(" ")[1]))], [".git/HEAD"])
    }),
  )

  it.live("outlives the folder that it watches", () =>
    Effect.gen(function* () {
      yield* withFlags(everything)
      const folder = yield* openRepository({ "a/b.txt": "a" })
      const { hears, isReady } = yield* watching(folder)
      yield* isReady("ready")
      rmSync(folder.root, { recursive: true })
      yield* hears("unlink a/b.txt")
    }),
  )

  const silent = [
    ["where nothing keeps versions", openFolder(), everything],
    ["if it is switched off", openRepository(), { ...everything, TESSARET_EXPERIMENTAL_DISABLE_FILEWATCHER: "1" }],
    ["if the user ignores git", openRepository({ "tessaret.json": `{ "watcher": { "ignore": [".git"] } }` }), {}],
    ["if the configuration can't be read", openRepository({ "tessaret.json": "{ nonsense" }), everything],
  ] as const
  it.live.each(silent)("is silent %s", ([, open, flags]) =>
    Effect.gen(function* () {
      yield* withFlags(flags)
      const folder = yield* open
      const { heard } = yield* watching(folder)
      for (let round = 0; round < 5; round++) {
        folder.write({ ".git/HEAD": `ref: refs/heads/${round}\n`, "a.txt": `${round}` })
        yield* Effect.promise(() => new Promise((resolve) => setTimeout(resolve, 60)))
      }
      assert.deepStrictEqual(heard, [])
    }),
  )

  it.live("has each switch of branches told once in an open directory", () =>
    Effect.gen(function* () {
      const folder = yield* openRepository()
      folder.git("branch", "next")
      yield* Effect.gen(function* () {
        const heard: Array<string> = []
        const hears = (event: string) =>
          Effect.promise(() => vi.waitUntil(() => heard.includes(event), { timeout: 20_000 }))
        const listen = EventV2.use.listen(({ type, data }) =>
          Effect.sync(() => void heard.push(type === "vcs.branch.updated" ? `now on ${data.branch}` : type)),
        )
        yield* Effect.asVoid(listen)
        yield* InstanceStore.use.load({ directory: folder.root })
        assert.strictEqual(yield* folder.inside(Vcs.use.branch()), "main")

        // The watcher begins in the background.
        const touch = setInterval(() => folder.git("symbolic-ref", "HEAD", "refs/heads/main"), 100)
        yield* hears("file.watcher.updated").pipe(Effect.ensuring(Effect.sync(() => clearInterval(touch))))

        for (const branch of ["next", "main"]) {
          folder.git("switch", "--quiet", branch)
          yield* hears(`now on ${branch}`)
        }
        yield* Effect.promise(() => new Promise((resolve) => setTimeout(resolve, 200)))
        assert.deepStrictEqual(
          heard.filter((event) => event.startsWith("now")),
          ["now on next", "now on main"],
        )
      }).pipe(Effect.provide(engineServices([InstanceStore.node, Vcs.node, EventV2.node])))
    }).pipe(Effect.provide(Logger.layer([]))),
  )
})

describe("a subscription", () => {
  const place = { directory: join("/", "folder"), ignore: [], backend: "inotify" as const, onChange: () => undefined }

  it.effect("that begins too late is ended, and so is one whose folder closes first", () =>
    Effect.gen(function* () {
      let ended = 0
      const started: Array<() => void> = []
      const native: NativeWatcher = {
        subscribe: () =>
          new Promise((resolve) => started.push(() => resolve({ unsubscribe: async () => void ended++ }))),
      }
      const late = yield* Effect.forkChild(Effect.scoped(subscribeToChanges(native, place)))
      yield* TestClock.adjust(SUBSCRIBE_TIMEOUT_MS)
      yield* Fiber.join(late)
      const closed = yield* Effect.forkChild(Effect.scoped(subscribeToChanges(native, place)))
      yield* TestClock.adjust(1)
      yield* Fiber.interrupt(closed)
      assert.strictEqual(ended, 0)
      for (const start of started) start()
      yield* Effect.promise(() => vi.waitUntil(() => ended === 2))
    }),
  )
})

describe("ignored paths", () => {
  const paths = [
    ["src/node_modules/a/b.ts", true],
    ["src\\build\\a.ts", true],
    [".hidden/a.log", true],
    ["a/tmp/b.ts", true],
    ["src/builder/a.ts", false],
    ["src/a.extra", true],
    ["vendor/kept/a.ts", false],
  ] as const
  it.each(paths)("%s: %s", (path, expected) => {
    assert.strictEqual(Ignore.match(path, { extra: ["**/*.extra"], whitelist: ["vendor/kept/**"] }), expected)
  })

  it("hold the folders that a system guards, and none elsewhere", () => {
    const mac = protectedFolders("darwin", "/Users/me")
    assert.includeMembers([...mac.paths], ["/Users/me/Music", "/Users/me/Library/Mail", "/.Trashes"])
    assert.strictEqual(mac.paths.length, 23)
    assert.strictEqual(protectedFolders("win32", "C:\\Users\\me").paths[0], "C:\\Users\\me\\AppData")
    assert.deepStrictEqual(protectedFolders("linux", "/home/me"), { names: new Set<string>(), paths: [] })
  })
})
