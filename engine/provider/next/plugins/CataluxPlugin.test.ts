import { assert, describe, it } from "@effect/vitest"
import { Effect, Schema, type Scope } from "effect"
import { afterEach, vi } from "vitest"
import * as FSUtil from "../../../foundation/filesystem/FSUtil.ts"
import * as LayerNode from "../../../foundation/service/LayerNode.ts"
import * as Catalux from "../../catalog/Catalux.ts"
import snapshot from "../../catalog/snapshot.json" with { type: "json" }
import * as ModelV2 from "../../ModelV2.ts"
import * as ProviderV2 from "../../ProviderV2.ts"
import { nextMachine } from "../testing/nextMachine.ts"
import { cost, mergeCost } from "./cataluxModel.ts"
import { CataluxPlugin } from "./CataluxPlugin.ts"

afterEach(() => vi.unstubAllEnvs())

const live = <E>(name: string, test: () => Effect.Effect<void, E, FSUtil.Service | Scope.Scope>) =>
  it.effect(name, () => Effect.provide(test(), LayerNode.compile(FSUtil.node)))

const alpha: Catalux.Model = {
  id: "m",
  name: "Alpha",
  cost: { input: 3, output: 5, cache_read: 1 },
  experimental: {
    modes: { fast: { cost: { input: 6, output: 10 }, provider: { body: { tier: "fast" }, headers: { beta: "1" } } } },
  },
}

const provider = (id: string, changes: Partial<Catalux.Provider> = {}): Catalux.Provider => ({
  id,
  name: id.toUpperCase(),
  npm: "@ai-sdk/openai",
  models: { m: alpha },
  ...changes,
})

const acme = ProviderV2.ID.make("acme")
const id = (name: string) => ModelV2.ID.make(name)

describe("the public catalogue", () => {
  live("becomes providers, models with their modes, and ways to connect", () =>
    Effect.gen(function* () {
      const { add, catalog, integration } = yield* nextMachine({
        catalogue: () => ({
          acme: provider("acme", { env: ["ACME_ACCOUNT", "ACME_KEY"], api: "https://acme" }),
          free: provider("free"),
        }),
      })
      yield* add(CataluxPlugin)
      assert.deepStrictEqual(
        (yield* integration.list()).map(({ name, methods }) => ({ name, methods })),
        [{ name: "ACME", methods: [{ type: "key" }, { type: "env", names: ["ACME_KEY", "ACME_ACCOUNT"] }] }],
      )
      const available = catalog.provider.available()
      assert.deepStrictEqual(
        (yield* available).map(({ name }) => name),
        ["FREE"],
      )
      vi.stubEnv("ACME_KEY", "k")
      assert.lengthOf(yield* available, 2)
      const fast = yield* catalog.model.get(acme, id("m-fast"))
      assert.deepInclude(fast, {
        name: "Alpha Fast",
        api: { id: id("m"), type: "aisdk", package: "@ai-sdk/openai", url: "https://acme" },
        request: { headers: { beta: "1" }, body: { tier: "fast" } },
        cost: [{ input: 6, output: 10, cache: { read: 0, write: 0 } }],
        time: { released: 0 },
      })
    }),
  )

  live("is followed when a newer one arrives, and goes with its plugin", () =>
    Effect.gen(function* () {
      let document: Catalux.CataluxDocument = { acme: provider("acme") }
      const { add, catalog, events } = yield* nextMachine({ catalogue: () => document })
      const { remove } = yield* add(CataluxPlugin)
      document = { acme: provider("acme", { models: { next: { id: "next", name: "Next" } } }) }
      yield* events.publish(Catalux.Refreshed, {})
      while (!(yield* catalog.model.get(acme, id("next")))) yield* Effect.yieldNow
      assert.isUndefined(yield* catalog.model.get(acme, id("m")))
      yield* remove
      assert.deepStrictEqual(yield* catalog.provider.all(), [])
    }),
  )

  live("stays as it is, whatever plugins do to their drafts", () =>
    Effect.gen(function* () {
      const modalities = { input: ["text"], output: ["text"] }
      const modes = { fast: { provider: { body: { nested: { list: [1] } } } } }
      const models = { m: { ...alpha, modalities, experimental: { modes } } }
      const catalogue = { acme: provider("acme", { models }) }
      const before = structuredClone(catalogue)
      const { add, catalog } = yield* nextMachine({ catalogue: () => catalogue })
      yield* add(CataluxPlugin)
      yield* catalog.transform(({ model }) =>
        model.update(acme, id("m-fast"), ({ capabilities, request }) => {
          capabilities.input.push("image")
          Object.assign(request.body["nested"] as object, { more: true })
        }),
      )
      assert.deepStrictEqual((yield* catalog.model.get(acme, id("m-fast")))?.capabilities.input, ["text", "image"])
      assert.deepStrictEqual(catalogue, before)
    }),
  )

  live("loses only what can't be read", () =>
    Effect.gen(function* () {
      const broken = { id: "b", name: "B", limit: { context: 0.5, output: "many" } } as unknown as Catalux.Model
      const catalogue = { acme: provider("acme", { models: { b: broken, m: alpha } }), none: null as never }
      const { add, catalog } = yield* nextMachine({ catalogue: () => catalogue })
      yield* add(CataluxPlugin)
      assert.deepStrictEqual(
        (yield* catalog.model.all()).map((model) => model.id),
        [id("m"), id("m-fast")],
      )
    }),
  )

  live("calls a model at another address through the provider's client", () =>
    Effect.gen(function* () {
      const elsewhere = { ...alpha, provider: { api: "https://other" } }
      const catalogue = { acme: provider("acme", { models: { m: elsewhere } }) }
      const { add, catalog } = yield* nextMachine({ catalogue: () => catalogue })
      yield* add(CataluxPlugin)
      const api = { type: "aisdk", package: "@ai-sdk/openai", url: "https://other" } as const
      assert.deepInclude((yield* catalog.model.get(acme, id("m")))?.api, api)
    }),
  )

  live("that comes with the engine is whole, and offers a small model wherever a name tells of one", () =>
    Effect.gen(function* () {
      const { add, catalog } = yield* nextMachine({ catalogue: () => snapshot as unknown as Catalux.CataluxDocument })
      yield* add(CataluxPlugin)
      const all = yield* catalog.model.all()
      assert.isTrue(all.every(Schema.is(ModelV2.Info)))
      const published = Object.values(snapshot).flatMap(({ models }) => Object.keys(models))
      assert.lengthOf(all, published.length)
      const small = (name: string) => Effect.map(catalog.model.small(ProviderV2.ID.make(name)), (model) => model?.id)
      assert.match((yield* small("google")) ?? "", /flash/)
      assert.match((yield* small("deepseek")) ?? "", /flash/)
    }),
  )
})

it("prices of a mode take the place of the model's, for the same length of context", () => {
  const base = cost({ input: 3, output: 5, cache_read: 1, context_over_200k: { input: 6, output: 22 } })
  const none = { read: 0, write: 0 }
  const long = { tier: { type: "context", size: 200_000 }, input: 6, output: 22, cache: none }
  assert.deepStrictEqual<object>(base, [{ input: 3, output: 5, cache: { read: 1, write: 0 } }, long])
  assert.deepStrictEqual<object>(mergeCost(base, { input: 7, output: 8 }), [{ input: 7, output: 8, cache: none }, long])
  assert.strictEqual(mergeCost(base, undefined).length, 2)
})
