import { Effect, Layer, Logger } from "effect"
import { type Benchmark, medianTime } from "../../../bench/Benchmark.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import type * as Catalux from "../catalog/Catalux.ts"
import { catalogOf } from "../catalog/fromCatalux.ts"
import snapshot from "../catalog/snapshot.json" with { type: "json" }
import { CataluxPlugin } from "./plugins/CataluxPlugin.ts"
import { providerPlugins } from "./plugins/providerPlugins.ts"
import { VariantPlugin } from "./plugins/VariantPlugin.ts"
import { nextMachine } from "./testing/nextMachine.ts"

const document = snapshot as unknown as Catalux.CataluxDocument

const measure = () =>
  Effect.gen(function* () {
    const { add } = yield* nextMachine({ catalogue: () => document })
    const run = Effect.runPromiseWith(yield* Effect.context<never>())
    const fill = Effect.flatMap(add(CataluxPlugin, ...providerPlugins(), VariantPlugin), ({ remove }) => remove).pipe(
      Effect.scoped,
    )
    yield* fill
    return yield* Effect.promise(async () => ({
      cost: await medianTime(25, () => run(fill)),
      yardstick: await medianTime(25, () => catalogOf(document)),
    }))
  }).pipe(
    Effect.scoped,
    Effect.provide(Layer.merge(LayerNode.compile(FSUtil.node), Logger.layer([]))),
    Effect.runPromise,
  )

export const benchmarks: ReadonlyArray<Benchmark> = [
  {
    name: "what plugins know of all providers, for one more folder",
    yardstick: "converting the catalogue for today's engine",
    limit: 10,
    measure,
  },
]
