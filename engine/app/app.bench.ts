/*
 * Measures what an open folder costs, once in time and once in memory, next to a yardstick taken
 * in the same run. Each benchmark builds its own set of engine services without loggers, and
 * releases it at the end. The memory readings rest on forced garbage collection, and on folders
 * that stay open until the scope closes.
 */
import { Effect, Layer, Logger, ManagedRuntime } from "effect"
import { mkdirSync } from "node:fs"
import { join } from "node:path"
import { setFlagsFromString } from "node:v8"
import { runInNewContext } from "node:vm"
import { type Benchmark, medianTime } from "../../bench/Benchmark.ts"
import * as TestRepository from "../git/testing/TestRepository.ts"
import * as InstanceStore from "../project/InstanceStore.ts"
import * as Catalux from "../provider/catalog/Catalux.ts"
import * as Provider from "../provider/Provider.ts"
import * as ToolRegistry from "../tool/ToolRegistry.ts"
import { engineServices } from "./testing/engineServices.ts"

const { load, disposeDirectory } = InstanceStore.use

/** In kilobytes, without garbage. */
const memory = (): number => {
  // V8 adds gc only to contexts that are created after the flag is set, so the function is taken
  // out of a new one.
  setFlagsFromString("--expose-gc")
  const collectGarbage = runInNewContext("gc") as () => void
  collectGarbage()
  collectGarbage()
  return process.memoryUsage().heapUsed / 1024
}

const usedByPrompts = [InstanceStore.node, Provider.node, ToolRegistry.node, Catalux.node]

/** Opens folders as a first prompt in them does. They stay open. */
const openFolders = Effect.fnUntraced(function* (count: number) {
  const { provide } = yield* InstanceStore.Service
  const root = yield* TestRepository.temporaryFolder
  for (let place = 0; place < count; place++) {
    // Names start at 0 in each call. They don't collide, because each call asks for a temporary
    // root of its own.
    const directory = join(root, `${place}`)
    mkdirSync(directory)
    yield* provide({ directory }, Effect.andThen(Provider.use.list(), ToolRegistry.use.ids()))
  }
})

/** What it takes to tell a repository and its project, at the very least. */
const questions = [
  ["rev-parse", "--show-toplevel"],
  ["remote", "get-url", "--all", "origin"],
  ["rev-parse", "--git-common-dir"],
]

export const benchmarks: ReadonlyArray<Benchmark> = [
  {
    name: "opening a folder and closing it again",
    yardstick: "asking git three questions",
    limit: 8,
    measure: () =>
      Effect.gen(function* () {
        const { root, git } = yield* TestRepository.make({ "a.txt": "a" })
        // One of the questions asks for the url of origin, which git refuses when there is no such
        // remote.
        git("remote", "add", "origin", "https://example.com/team/app")
        // Services are built during the first run, not here. The median keeps that one slow round
        // out of the result.
        const runtime = ManagedRuntime.make(Layer.provideMerge(engineServices([InstanceStore.node]), Logger.layer([])))
        // Closing belongs to each round, or later rounds would only find the folder open already.
        const open = Effect.andThen(load({ directory: root }), disposeDirectory(root))
        return yield* Effect.promise(async () => ({
          cost: await medianTime(15, () => runtime.runPromise(open)),
          yardstick: await medianTime(15, () => questions.forEach((question) => git(...question))),
        })).pipe(Effect.ensuring(runtime.disposeEffect))
      }).pipe(Effect.scoped, Effect.runPromise),
  },
  {
    name: "memory of each further open folder",
    yardstick: "the catalogue of models as text",
    limit: 1.5,
    measure: () =>
      Effect.gen(function* () {
        // The first ten pay for what is built once and then shared, so that the fifty after them
        // show the cost of a further folder alone.
        yield* openFolders(10)
        const before = memory()
        yield* openFolders(50)
        // If the heap grows by 5000 kB over the fifty folders, the cost is 100 kB.
        const cost = (memory() - before) / 50
        return { cost, yardstick: JSON.stringify(yield* Catalux.use.get()).length / 1024, unit: "kB" as const }
      }).pipe(
        Effect.provide(Layer.provideMerge(engineServices(usedByPrompts), Logger.layer([]))),
        Effect.scoped,
        Effect.runPromise,
      ),
  },
]
