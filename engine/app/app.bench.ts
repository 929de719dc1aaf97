import { Effect, Layer, Logger, ManagedRuntime } from "effect"
import { type Benchmark, medianTime } from "../../bench/Benchmark.ts"
import * as TestRepository from "../git/testing/TestRepository.ts"
import * as InstanceStore from "../project/InstanceStore.ts"
import { engineServices } from "./testing/engineServices.ts"

const { load, disposeDirectory } = InstanceStore.use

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
        git("remote", "add", "origin", "https://example.com/team/app")
        const runtime = ManagedRuntime.make(Layer.provideMerge(engineServices([InstanceStore.node]), Logger.layer([])))
        const open = Effect.andThen(load({ directory: root }), disposeDirectory(root))
        return yield* Effect.promise(async () => ({
          cost: await medianTime(15, () => runtime.runPromise(open)),
          yardstick: await medianTime(15, () => questions.forEach((question) => git(...question))),
        })).pipe(Effect.ensuring(runtime.disposeEffect))
      }).pipe(Effect.scoped, Effect.runPromise),
  },
]
