import { assert, describe, it } from "@effect/vitest"
import { Effect, type Scope } from "effect"
import { TestClock } from "effect/testing"
import { afterEach, vi } from "vitest"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import * as State from "../../foundation/State.ts"
import { IntegrationID } from "../integrationIDs.ts"
import * as ModelV2 from "../ModelV2.ts"
import * as ProviderV2 from "../ProviderV2.ts"
import type { CatalogDraft, MutableModel, MutableProvider } from "./catalog/catalogDraft.ts"
import { define } from "./plugins/ProviderPlugin.ts"
import { nextMachine } from "./testing/nextMachine.ts"

afterEach(() => vi.unstubAllEnvs())

const live = <E>(name: string, test: () => Effect.Effect<void, E, FSUtil.Service | Scope.Scope>) =>
  it.effect(name, () => Effect.provide(test(), LayerNode.compile(FSUtil.node)))

const acme = ProviderV2.ID.make("acme")
const id = (name: string) => ModelV2.ID.make(name)

const month = 2_592_000_000
const now = 100 * month

type Facts = { readonly cost?: number; readonly age?: number } & Partial<Omit<MutableModel, "cost">>

/** A model that writes text. Without an age, nobody knows when it came out. */
const model =
  ({ cost, age, ...facts }: Facts) =>
  (draft: MutableModel) => {
    draft.capabilities = { tools: true, input: ["text"], output: ["text"] }
    if (cost !== undefined) draft.cost = [{ input: cost, output: 0, cache: { read: 0, write: 0 } }]
    if (age !== undefined) draft.time.released = now - age * month
    Object.assign(draft, facts)
  }

const models =
  (facts: Readonly<Record<string, Facts>>, provider = acme) =>
  (draft: CatalogDraft) => {
    for (const [name, known] of Object.entries(facts)) draft.model.update(provider, id(name), model(known))
  }

describe("a model is called with what its provider needs", () => {
  const aisdk = { type: "aisdk", package: "p", url: "https://acme", settings: { a: 1, b: 1 } } as const
  const cases: ReadonlyArray<readonly [string, MutableModel["api"], object]> = [
    ["nothing of its own", { id: id("x"), type: "native", settings: {} }, { ...aisdk, id: "x" }],
    [
      "settings and a package",
      { id: id("x"), type: "aisdk", package: "own", settings: { b: 2 } },
      { id: "x", type: "aisdk", package: "own", url: "https://acme", settings: { a: 1, b: 2 } },
    ],
    [
      "another address without a package",
      { id: id("x"), type: "native", url: "https://other", settings: {} },
      { id: "x", type: "native", url: "https://other", settings: {} },
    ],
  ]
  for (const [name, api, expected] of cases)
    live(name, () =>
      Effect.gen(function* () {
        const { catalog } = yield* nextMachine()
        yield* catalog.transform((draft) => {
          draft.provider.update(acme, (provider) => {
            provider.api = structuredClone(aisdk)
            provider.request = { headers: { a: "provider", b: "provider" }, body: { baseURL: "https://acme", c: 1 } }
          })
          draft.model.update(acme, id("m"), (m) => {
            m.api = structuredClone(api)
            m.request.headers = { b: "model" }
          })
        })
        const found = yield* catalog.model.get(acme, id("m"))
        assert.deepStrictEqual<object | undefined>(found?.api, expected)
        assert.deepStrictEqual(found?.request, { headers: { a: "provider", b: "model" }, body: { c: 1 } })
      }),
    )
})

describe("a plugin costs nobody else their models by", () => {
  const cases: ReadonlyArray<readonly [string, (draft: CatalogDraft) => void]> = [
    ["breaking a model", (draft) => draft.model.update(acme, id("m"), (m) => Reflect.deleteProperty(m, "time"))],
    ["breaking a provider", (draft) => draft.provider.update(acme, (p) => Reflect.deleteProperty(p, "api"))],
  ]
  for (const [name, change] of cases)
    live(name, () =>
      Effect.gen(function* () {
        const { catalog } = yield* nextMachine()
        yield* catalog.transform(models({ m: {} }))
        yield* catalog.transform(change)
        assert.lengthOf(yield* catalog.model.available(), 1)
      }),
    )
  live("naming an integration by a number", () =>
    Effect.gen(function* () {
      const { catalog, integration } = yield* nextMachine()
      yield* catalog.transform(models({ m: {} }))
      yield* integration.transform((draft) =>
        draft.update(IntegrationID.make("x"), (ref) => Object.assign(ref, { name: 5 })),
      )
      assert.lengthOf(yield* catalog.model.available(), 1)
    }),
  )
})

describe("a provider is available", () => {
  const vertex = { type: "aisdk", package: "@ai-sdk/google-vertex" } as const
  const cases: ReadonlyArray<readonly [string, (provider: MutableProvider) => void, boolean]> = [
    ["that needs nothing", () => {}, true],
    ["unless it is switched off", (p) => Object.assign(p, { disabled: true }), false],
    ["only with its key", (p) => Object.assign(p, { id: "registered" }), false],
    ["unless nobody knows how to connect it", (p) => Object.assign(p, { integrationID: "unknown" }), false],
    ["with a key in its body", (p) => Object.assign(p.request.body, { apiKey: "k" }), true],
    ["with a key in its settings", (p) => Object.assign(p.api, { settings: { apiKey: "k" } }), true],
    ["with a key in a header", (p) => Object.assign(p.request.headers, { "X-Api-Key": "k" }), true],
    ["at Google only with a project", (p) => Object.assign(p, { api: vertex }), false],
    [
      "at Google with one",
      (p) => Object.assign(p, { api: vertex, request: { headers: {}, body: { project: "p" } } }),
      true,
    ],
  ]
  for (const [name, change, expected] of cases)
    live(name, () =>
      Effect.gen(function* () {
        const { catalog, integration } = yield* nextMachine()
        const registered = IntegrationID.make("registered")
        yield* integration.transform((draft) => draft.update(registered, () => {}))
        const needsKey = name.includes("its")
        yield* catalog.transform(({ provider }) =>
          provider.update(acme, (draft) => {
            if (needsKey) draft.integrationID = registered
            change(draft)
          }),
        )
        assert.lengthOf(yield* catalog.provider.available(), expected ? 1 : 0)
      }),
    )

  live("as soon as its key is stored", () =>
    Effect.gen(function* () {
      const { catalog, integration } = yield* nextMachine()
      const integrationID = IntegrationID.make("acme")
      yield* integration.transform(({ method }) => method.update({ integrationID, method: { type: "key" } }))
      yield* catalog.transform(models({ m: {}, off: { enabled: false } }))
      assert.deepStrictEqual(yield* catalog.model.available(), [])
      yield* integration.connection.key({ integrationID, key: "k" })
      assert.deepStrictEqual(
        (yield* catalog.model.available()).map((known) => known.id),
        [id("m")],
      )
    }),
  )

  live("unless a policy denies its use", () =>
    Effect.gen(function* () {
      const { catalog, policy } = yield* nextMachine()
      yield* policy.load([{ action: "provider.use", effect: "deny", resource: "ac*" }])
      yield* catalog.transform(models({ m: {} }))
      yield* catalog.transform(models({ m: {} }, ProviderV2.ID.openai))
      assert.deepStrictEqual(
        (yield* catalog.provider.all()).map((provider) => provider.id),
        [ProviderV2.ID.openai],
      )
      assert.isUndefined(yield* catalog.model.get(acme, id("m")))
    }),
  )
})

live("a plugin that is replaced takes its models with it, and one that fails costs the others nothing", () =>
  Effect.gen(function* () {
    const { add, catalog } = yield* nextMachine()
    const naming = (id: string, fill: (draft: CatalogDraft) => void) =>
      define({ id, effect: ({ catalog: { transform } }) => transform(fill) })
    const ids = Effect.map(catalog.model.all(), (all) => all.map((known) => known.id))
    yield* add(naming("first", models({ a: {} })))
    const { remove } = yield* add(naming("second", models({ b: {} })))
    yield* State.batch(Effect.andThen(remove, add(naming("second", models({ c: {} })))))
    assert.deepStrictEqual(yield* ids, [id("a"), id("c")])
    yield* add(naming("broken", ({ provider }) => provider.remove(provider.get(ProviderV2.ID.openai)!.provider.id)))
    yield* add(naming("last", models({ d: {} })))
    assert.deepStrictEqual(yield* ids, [id("a"), id("c"), id("d")])
  }),
)

describe("of several models", () => {
  const defaults: ReadonlyArray<readonly [string, Readonly<Record<string, Facts>>, string | undefined, string]> = [
    ["the named one answers", { old: { age: 9 }, new: { age: 1 } }, "old", "old"],
    ["the newest one, when the named one is switched off", { a: { enabled: false }, b: { age: 2 } }, "a", "b"],
    ["the newest one, when none is named", { old: { age: 9 }, new: { age: 1 } }, undefined, "new"],
    [
      "one of today's, when not all dates are known",
      { "m-1": { age: 9 }, "m-2": {}, "m-latest": {} },
      undefined,
      "m-latest",
    ],
  ]
  for (const [name, facts, named, expected] of defaults)
    live(name, () =>
      Effect.gen(function* () {
        const { catalog } = yield* nextMachine()
        yield* catalog.transform(models(facts))
        yield* catalog.transform(({ model: { default: wanted } }) => {
          if (named) wanted.set(acme, id(named))
        })
        assert.strictEqual((yield* catalog.model.default())?.id, id(expected))
      }),
    )

  const small: ReadonlyArray<readonly [string, Readonly<Record<string, Facts>>, string | undefined]> = [
    ["one that is called small", { "m-mini": { cost: 5, age: 2 }, large: { cost: 1, age: 1 } }, "m-mini"],
    ["the cheaper one", { "a-mini": { cost: 1, age: 10 }, "b-mini": { cost: 2, age: 1 } }, "a-mini"],
    ["no old one", { "a-mini": { cost: 1, age: 19 }, large: { cost: 9, age: 1 } }, "large"],
    ["no other word", { gemini: { cost: 9, age: 1 }, large: { cost: 1, age: 1 } }, "large"],
    ["none that costs nothing, if prices are known", { "a-mini": { cost: 0, age: 1 }, b: { cost: 9, age: 1 } }, "b"],
    ["the newest by name, if neither price nor age is known", { x: {}, "m-1-flash": {}, "m-2-flash": {} }, "m-2-flash"],
    ["none, if nothing tells that it is cheap", { large: {}, other: {} }, undefined],
    ["none that draws", { "a-mini": { capabilities: { tools: true, input: ["text"], output: ["image"] } } }, undefined],
  ]
  for (const [name, facts, expected] of small)
    live(`titles are written by ${name}`, () =>
      Effect.gen(function* () {
        yield* TestClock.setTime(now)
        const { catalog } = yield* nextMachine()
        yield* catalog.transform(models(facts))
        yield* catalog.transform(models(facts, ProviderV2.ID.azure))
        assert.strictEqual((yield* catalog.model.small(acme))?.id, expected && id(expected))
        assert.isUndefined(yield* catalog.model.small(ProviderV2.ID.azure))
      }),
    )
})
