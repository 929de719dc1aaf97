/*
 * Writes 50 generated configuration files to a temporary folder and times `loadFile` over them
 * against plain reading and JSON parsing. `withFiles` owns the folder and lends the paths to
 * `measure`, which takes both median times within one run and returns them together. Both sides
 * work on the same files, so a slow disk weighs on each of them.
 */
import { Effect, Layer, Logger, ManagedRuntime } from "effect"
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { type Benchmark, medianTime } from "../../bench/Benchmark.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as EffectFlock from "../foundation/lock/EffectFlock.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { loadFile } from "./ConfigLayer.ts"
import { schemaAddress } from "./schemaAddress.ts"

/** Of the size that people have: some agents, a provider with a few models, permissions. */
const document = (place: number) => ({
  $schema: schemaAddress,
  model: `acme/model-${place}`,
  permission: { "*": "ask", read: "allow", bash: { "git *": "allow", "rm *": "deny" } },
  agent: Object.fromEntries(
    ["build", "plan", "review", "research"].map((name) => [
      name,
      { description: `Does the ${name}`, prompt: "Be thorough. ".repeat(20), temperature: 0.2, tools: { write: true } },
    ]),
  ),
  provider: {
    acme: {
      npm: "@acme/models",
      options: { baseURL: "https://models.example/v1", apiKey: "{env:ACME_KEY}" },
      models: Object.fromEntries(
        Array.from({ length: 8 }, (_, model) => [
          `model-${model}`,
          { name: `Model ${model}`, limit: { context: 200_000, output: 32_000 }, cost: { input: 1, output: 5 } },
        ]),
      ),
    },
  },
})

/**
 * The paths are valid only until the promise of `work` settles, so its result mustn't depend on
 * the files.
 */
const withFiles = async <A>(count: number, work: (paths: ReadonlyArray<string>) => Promise<A>): Promise<A> => {
  const folder = await mkdtemp(join(tmpdir(), "config-bench-"))
  const paths = Array.from({ length: count }, (_, place) => join(folder, `${place}.json`))
  try {
    await Promise.all(paths.map((path, place) => writeFile(path, JSON.stringify(document(place), null, 2))))
    // The `await` matters: returning the bare promise would run `finally` at once and delete the
    // files while `work` still reads them.
    return await work(paths)
  } finally {
    await rm(folder, { recursive: true })
  }
}

const services = LayerNode.compile(LayerNode.group([FSUtil.node, EffectFlock.node]))

export const benchmarks: Array<Benchmark> = [
  {
    name: "loading 50 configuration files",
    yardstick: "reading the same files and parsing them as JSON",
    limit: 15,
    measure: () =>
      withFiles(50, async (paths) => {
        // One runtime serves all timed runs, so the services aren't built anew for each. The empty
        // list of loggers keeps the writing of log lines out of the cost.
        const runtime = ManagedRuntime.make(Layer.merge(services, Logger.layer([])))
        // Goes through the files one after another, as the loop of the yardstick does; loading
        // them concurrently would make the two times incomparable.
        const load = Effect.forEach(paths, (path) => loadFile(path), { discard: true })
        const yardstick = await medianTime(15, async () => {
          for (const path of paths) JSON.parse(await readFile(path, "utf8"))
        })
        const cost = await medianTime(15, () => runtime.runPromise(load))
        await runtime.dispose()
        return { cost, yardstick }
      }),
  },
]
