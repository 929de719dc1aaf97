/*
 * Tests opening and closing directories through the instance store, with the engine's real
 * services except for the node that a test replaces. The cases are a service that dies at its
 * start, a broken configuration, a plugin that waits for its own directory, and what remains after
 * closing. Each test builds its own services, so no test sees directories that another one opened.
 */
import { assert, it } from "@effect/vitest"
import { Effect, Exit, Layer, Logger } from "effect"
import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { setFlagsFromString } from "node:v8"
import { runInNewContext } from "node:vm"
import { vi } from "vitest"
import { Patience } from "../config/Patience.ts"
import { logLine } from "../foundation/log/logLine.ts"
import * as Vcs from "../git/Vcs.ts"
import { temporaryFolder } from "../git/testing/TestRepository.ts"
import * as EngineAccess from "../plugin/EngineAccess.ts"
import * as Plugin from "../plugin/Plugin.ts"
import * as InstanceStore from "../project/InstanceStore.ts"
import { engineServices } from "./testing/engineServices.ts"

const { load, disposeDirectory } = InstanceStore.use

/**
 * These loggers take the place of the default ones, so the lines go to the array alone.
 */
const logTo = (log: Array<string>) => Logger.layer([Logger.make((options) => void log.push(logLine(options)))])

it.effect("a directory opens without a service that can't begin", () => {
  const log: Array<string> = []
  // Dies instead of failing, to show that defects are caught too and not only expected errors.
  const broken = Layer.mock(Vcs.Service, { init: () => Effect.die(new Error("no luck")) })
  return Effect.gen(function* () {
    yield* load({ directory: yield* temporaryFolder })
    const warnings = log.filter((line) => line.includes("level=WARN"))
    // Exactly one: the failure is told once, and the other services begin without a warning.
    assert.lengthOf(warnings, 1)
    assert.match(warnings[0]!, /"init failed" cause="no luck"/)
  }).pipe(Effect.provide(Layer.merge(engineServices([InstanceStore.node], [[Vcs.node, broken]]), logTo(log))))
})

it.effect("a directory whose configuration was mended opens again", () =>
  Effect.gen(function* () {
    const directory = yield* temporaryFolder
    const file = join(directory, "tessaret.json")
    // An unclosed brace can't be parsed, which makes the whole load fail.
    writeFileSync(file, "{")
    assert.isTrue(Exit.isFailure(yield* Effect.exit(load({ directory }))))
    writeFileSync(file, "{}")
    // Asks the same store as before. Had it kept the failed attempt, this load would fail again.
    assert.strictEqual((yield* load({ directory })).directory, directory)
  }).pipe(Effect.provide(engineServices([InstanceStore.node]))),
)

// Runs on the real clock, because the wait for the plugin has to run out by itself.
it.live("a plugin that waits for the directory that waits for it doesn't keep it closed", () => {
  // Calling the client loads the very directory that is waiting for this plugin, which closes the
  // circle.
  const plugin = `export default async ({ client }) => { await client(); return { event: () => {} } }`
  return Effect.gen(function* () {
    const directory = yield* temporaryFolder
    writeFileSync(join(directory, "plugin.mjs"), plugin)
    writeFileSync(join(directory, "tessaret.json"), JSON.stringify({ plugin: ["./plugin.mjs"] }))
    // The plugin calls from promise code, so the context is captured here; it carries the short
    // Patience given below.
    const run = Effect.runPromiseWith(yield* Effect.context<never>())
    // Set once the services are built and before the plugin is loaded, so the client finds it.
    let instances: InstanceStore.Interface | undefined
    const access = Layer.succeed(EngineAccess.Service, {
      server: () =>
        Effect.succeed({
          url: () => undefined,
          fetch: async () => new Response(),
          headers: () => undefined,
          createTessaretClient: () => () => run(instances!.load({ directory })),
        }),
    })
    yield* Effect.gen(function* () {
      instances = yield* InstanceStore.Service
      const { provide } = instances
      // The stuck plugin is left out of the list, and the directory opens all the same.
      assert.lengthOf(yield* provide({ directory }, Plugin.use.list()), 0)
    }).pipe(Effect.provide(engineServices([InstanceStore.node, Plugin.node], [[EngineAccess.node, access]])))
  }).pipe(Effect.provideService(Patience, 0.3), Effect.provide(Logger.layer([])))
})

it.live(
  "closed directories leave nothing behind",
  () =>
    Effect.gen(function* () {
      setFlagsFromString("--expose-gc")
      const collectGarbage = runInNewContext("gc") as () => void
      const root = yield* temporaryFolder
      const handles = () => process.getActiveResourcesInfo().filter((kind) => /Watch|Process|Pipe|Timeout/.test(kind))
      // Weak references, so that this list doesn't itself keep the closed instances alive.
      const instances: Array<WeakRef<object>> = []
      const openAndClose = Effect.fnUntraced(function* (name: string) {
        const directory = join(root, name)
        mkdirSync(directory)
        instances.push(new WeakRef(yield* load({ directory })))
        yield* disposeDirectory(directory)
      })
      // The first round also starts what stays for the whole process. Counting after it keeps that
      // out of the comparison.
      yield* openAndClose("first")
      const before = handles().length
      // One directory after the other, each closed before the next is opened.
      yield* Effect.forEach(
        Array.from({ length: 20 }, (_, place) => `${place}`),
        openAndClose,
      )
      // Throws until both conditions hold, and waitFor repeats it. One leaked handle for each of
      // the 20 directories would exceed the margin of 10.
      const check = () => {
        collectGarbage()
        // The engine's own work may still hold the last one.
        assert.isAtMost(instances.filter((instance) => instance.deref()).length, 1)
        // Other work comes and goes.
        assert.isBelow(handles().length, before + 10)
      }
      yield* Effect.promise(() => vi.waitFor(check, { timeout: 10_000, interval: 100 }))
    }).pipe(Effect.provide(Layer.provideMerge(engineServices([InstanceStore.node]), Logger.layer([])))),
  120_000,
)
