/*
 * Builds provider registries on made-up machines and compares what they offer with what each
 * source should have contributed. A case describes a machine by its catalogue, variables,
 * credentials, configuration and plugins; `listOf` lays that over a shared catalogue and asks the
 * provider service for its list. Most expectations are about availability and precedence, written
 * as short lines of id, source and key. The last group goes one step further and asks for a
 * model's client, with an installer that notes what it is asked for and then dies, so no package
 * is fetched.
 */
import { assert, describe, it } from "@effect/vitest"
import { Effect, type Scope } from "effect"
import * as Auth from "../../foundation/credential/Auth.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import type * as Catalux from "../catalog/Catalux.ts"
import * as Provider from "../Provider.ts"
import type { ConfiguredProvider } from "./configuredProvider.ts"
import { type Machine, providerMachine } from "../testing/providerMachine.ts"

const files = LayerNode.compile(FSUtil.node)

/**
 * Each test gets the file system from here, while the scope that its machines live in comes from
 * the test runner.
 */
const live = <E>(name: string, test: () => Effect.Effect<void, E, FSUtil.Service | Scope.Scope>) =>
  it.live(name, () => Effect.provide(test(), files))

const model = (id: string, more: Partial<Catalux.Model> = {}): Catalux.Model => ({ id, name: `Model ${id}`, ...more })

/**
 * The variable's name follows from the id, so `a` is switched on by `A_KEY` and `openai` by
 * `OPENAI_KEY`. What `more` holds replaces a whole field and isn't merged into it.
 */
const provider = (id: string, more: Partial<Catalux.Provider> = {}): Catalux.Provider => ({
  id,
  name: id,
  env: [`${id.toUpperCase()}_KEY`],
  models: { m1: model("m1", { cost: { input: 1, output: 2 }, limit: { context: 1000, output: 100 } }) },
  ...more,
})

/**
 * `c` has two variables, for the case in which a value is found but can't be taken for the key.
 */
const catalogue = { a: provider("a"), b: provider("b"), c: provider("c", { env: ["C_ID", "C_KEY"] }) }

const key = (value: string): Auth.Info => ({ type: "api", key: value })

/**
 * The case is spread last, so one that brings its own catalogue replaces the shared one
 * altogether.
 */
const listOf = (machine: Machine) =>
  Effect.flatMap(providerMachine({ catalogue, ...machine }), ({ run }) => run(Provider.use.list()))

/**
 * A provider without a key gives two words, such as `c env`, because absent parts are dropped
 * before joining.
 */
const summary = (providers: Readonly<Record<string, Provider.Info>>) =>
  Object.values(providers).map((one) => [one.id, one.source, one.key].filter(Boolean).join(" "))

describe("a provider is available when something speaks for it", () => {
  // `d` is in no catalogue and exists through the configuration alone; `a` is in the catalogue and
  // merely gets another name.
  const own = { provider: { d: { models: { m: {} } }, a: { name: "Mine" } } }
  // The order of the expected lines matters. In the case with three sources, `b` comes first
  // through its variable, `a` second through its stored key, and `d` last. The configuration then
  // changes the source of `a` to `config` but brings no key, so `s` stays, and a map keeps the
  // place of an entry that is set again.
  for (const [name, machine, expected] of [
    ["nothing", {}, []],
    ["a variable with its key", { env: { B_KEY: "k" } }, ["b env k"]],
    ["one of several variables, of which none must be the key", { env: { C_KEY: "k" } }, ["c env"]],
    ["an empty variable doesn't", { env: { B_KEY: "" } }, []],
    ["a stored key, which wins over the variable", { env: { A_KEY: "k" }, credentials: { a: key("s") } }, ["a api s"]],
    ["a stored key for nobody", { credentials: { nobody: key("s") } }, []],
    [
      "variables before stored keys before the configuration",
      { config: own, env: { B_KEY: "k" }, credentials: { a: key("s") } },
      ["b env k", "a config s", "d config"],
    ],
    [
      "only those that are enabled",
      { env: { A_KEY: "k", B_KEY: "k" }, config: { enabled_providers: ["a"] } },
      ["a env k"],
    ],
    [
      "none that is disabled",
      { env: { A_KEY: "k", B_KEY: "k" }, credentials: { b: key("s") }, config: { disabled_providers: ["b"] } },
      ["a env k"],
    ],
  ] satisfies ReadonlyArray<readonly [string, Machine, ReadonlyArray<string>]>)
    live(name, () => Effect.map(listOf(machine), (found) => assert.deepStrictEqual(summary(found), expected)))
})

describe("configured models", () => {
  const configured = (models: ConfiguredProvider["models"] = {}) => ({ config: { provider: { a: { models } } } })

  live("take what they don't say from the model that they rename", () =>
    Effect.gen(function* () {
      // `m2` points at `m1` and so inherits its limit, but not its name: a renamed model without a
      // name of its own is called by its key. The configured cost has no cache prices, and neither
      // has the catalogue's, which leaves both at 0.
      const { a } = yield* listOf(configured({ m2: { id: "m1", cost: { input: 5, output: 6 }, options: { top: 1 } } }))
      const { m1, m2 } = a?.models ?? {}
      assert.deepInclude(m2, { name: "m2", options: { top: 1 } })
      assert.deepStrictEqual(m2?.limit, m1?.limit)
      assert.strictEqual(m2?.api.id, "m1")
      assert.deepStrictEqual(m2?.cost, { input: 5, output: 6, cache: { read: 0, write: 0 } })
    }),
  )

  live("of DeepSeek get their reasoning back in a field of its own", () =>
    Effect.gen(function* () {
      // The two models take different ways. `deepseek-v4` isn't in the catalogue, so the rule for
      // unknown models applies. `m1` is, and the configured input replaces its whole input, which
      // is why text is off. Its output stays as the catalogue has it, without text, since the
      // text-only default is for models that nothing is known of.
      const { a } = yield* listOf(configured({ "deepseek-v4": {}, m1: { modalities: { input: ["image"] } } }))
      assert.deepStrictEqual(a?.models["deepseek-v4"]?.capabilities.interleaved, { field: "reasoning_content" })
      assert.deepInclude(a?.models["m1"]?.capabilities.input, { text: false, image: true })
      assert.isFalse(a?.models["m1"]?.capabilities.output.text)
    }),
  )

  live("add variants, change them and take them away", () =>
    Effect.gen(function* () {
      // One variant for each change: `low` is dropped, `high` keeps its generated effort and gains
      // `extra`, `own` is new, and `medium` is generated and left alone.
      const variants = { low: { disabled: true }, high: { extra: 1 }, own: { reasoningEffort: "own" } }
      const { a } = yield* listOf(configured({ thinker: { reasoning: true, variants } }))
      assert.deepStrictEqual(a?.models["thinker"]?.variants, {
        medium: { reasoningEffort: "medium" },
        high: { reasoningEffort: "high", extra: 1 },
        own: { reasoningEffort: "own" },
      })
    }),
  )

  live("of Zhipu can go without thoughts, whatever the settings of a normal call", () =>
    Effect.gen(function* () {
      const none = { thinking: { type: "disabled" }, reasoningEffort: "none" }
      const zhipu = { models: { "glm-5.2": { reasoning: true, variants: { none } } } }
      const found = yield* listOf({ config: { provider: { "zhipuai-coding-plan": zhipu } } })
      const variants = found["zhipuai-coding-plan"]?.models["glm-5.2"]?.variants
      assert.deepStrictEqual(Object.keys(variants ?? {}), ["none", "high", "max"])
      // The configured `none` doesn't contain `clear_thinking`, so finding it proves that the
      // generated variant was merged underneath and not replaced.
      assert.property(variants?.["none"]?.["thinking"], "clear_thinking")
    }),
  )
})

describe("some models are never offered", () => {
  const models = Object.fromEntries(
    [model("m1"), model("m2"), model("old", { status: "deprecated" }), model("new", { status: "alpha" })].map((one) => [
      one.id,
      one,
    ]),
  )
  // The one model of `openai` is among those that aren't offered, which leaves that provider
  // empty.
  const known = {
    a: provider("a", { models }),
    openai: provider("openai", { models: { "gpt-5-chat-latest": model("x") } }),
  }
  for (const [name, machine, expected] of [
    ["withdrawn and unfinished ones", {}, ["m1", "m2"]],
    ["unfinished ones unless they are wanted", { flags: { enableExperimentalModels: true } }, ["m1", "m2", "new"]],
    ["those that aren't on the list", { config: { provider: { a: { whitelist: ["m2"] } } } }, ["m2"]],
    ["those on the other list", { config: { provider: { a: { blacklist: ["m2"] } } } }, ["m1"]],
  ] satisfies ReadonlyArray<readonly [string, Machine, ReadonlyArray<string>]>)
    live(name, () =>
      Effect.gen(function* () {
        const found = yield* listOf({ catalogue: known, env: { A_KEY: "k", OPENAI_KEY: "k" }, ...machine })
        // `openai` has its key in the environment and is missing all the same: a provider without
        // models to offer is dropped.
        assert.deepStrictEqual(Object.keys(found), ["a"])
        assert.deepStrictEqual(Object.keys(found["a"]?.models ?? {}), expected)
      }),
    )
})

describe("plugins", () => {
  live("list the models of a provider and prepare it with its login", () =>
    Effect.gen(function* () {
      // The credential is a login and not an API key, so it makes nothing available by itself. `b`
      // appears through the plugin's loader, hence the source `custom`.
      const found = yield* listOf({
        credentials: { b: { type: "oauth", access: "t", refresh: "r", expires: 0 } },
        plugins: [
          {
            provider: {
              id: "b",
              models: async (info, context) => {
                const { models } = info as Provider.Info
                assert.deepInclude((context as { auth: object }).auth, { access: "t" })
                // Without its id, the api has to take the key `own`, which the last assertion
                // checks. The model's own id is still `m1` here and gets overwritten.
                const { id: _, ...api } = models["m1"]!.api
                return { own: { ...models["m1"], name: "Own", api } }
              },
            },
            auth: {
              provider: "b",
              methods: [],
              loader: async (auth) => ({ token: ((await auth()) as { access: string }).access, fetch }),
            },
          },
        ],
      })
      assert.deepInclude(found["b"], { source: "custom", options: { token: "t", fetch } })
      assert.deepInclude(found["b"]?.models["own"], { id: "own", name: "Own", providerID: "b" } as never)
      assert.strictEqual(found["b"]?.models["own"]?.api.id, "own")
    }),
  )

  live("that fail cost nobody else a provider", () =>
    Effect.gen(function* () {
      const fail = () => Promise.reject(new Error("the plugin is broken"))
      // The first plugin fails twice, with the models of `a` and with the login of `b`, and each
      // failure has to leave one line in the log. The second lists an empty model, which must not
      // bring down the rest of the list.
      const { run, log } = yield* providerMachine({
        catalogue,
        env: { A_KEY: "k" },
        credentials: { b: key("s") },
        plugins: [
          { provider: { id: "a", models: fail }, auth: { provider: "b", methods: [], loader: fail } },
          { provider: { id: "b", models: async (info) => ({ ...(info as Provider.Info).models, half: {} }) } },
        ],
      })
      // `b` keeps the source `api`, since its stored key counted before the loader failed.
      assert.deepStrictEqual(summary(yield* run(Provider.use.list())), ["a env k", "b api s"])
      assert.lengthOf(
        log.filter((line) => line.includes("the plugin is broken")),
        2,
      )
    }),
  )
})

live("what somebody changes in a model stays in that directory", () =>
  Effect.gen(function* () {
    const machine: Machine = { catalogue, env: { A_KEY: "k" } }
    // Both machines get the very same catalogue object, so that records shared between directories
    // would show up here.
    const [one, other] = [yield* providerMachine(machine), yield* providerMachine(machine)]
    const getModel = Provider.use.getModel("a", "m1")
    Object.assign((yield* one.run(getModel)).headers, { authorization: "secret" })
    assert.deepStrictEqual((yield* other.run(getModel)).headers, {})
  }),
)

live("a catalogue that can't be loaded, or holds nonsense, leaves what is configured", () =>
  Effect.gen(function* () {
    const config = { provider: { d: { models: { m: {} } } } }
    // Three kinds of nonsense: a provider that is a string, a model that is null, and a name that
    // is null. The third lists `A_KEY`, which is set below, so it would be available if it were
    // let through.
    const nonsense = {
      a: "maintenance",
      b: { models: { m: null } },
      c: { ...provider("c", { env: ["A_KEY"] }), name: null },
    } as unknown as Catalux.CataluxDocument
    // The second document is a defect and not a failure, and it has to be survived too.
    for (const document of [nonsense, Effect.die(new Error("no network"))])
      assert.deepStrictEqual(summary(yield* listOf({ config, env: { A_KEY: "k" }, catalogue: document })), ["d config"])
  }),
)

describe("client packages that aren't ours", () => {
  const asked: Array<string> = []
  const install = (spec: string) => {
    asked.push(spec)
    return Effect.die(new Error("not today"))
  }
  // Gives the error as the result. Defects are turned into failures first, because flipping
  // doesn't reach them; if a client were made after all, the flip would fail the test.
  const languageOf = Effect.fnUntraced(function* (machine: Machine) {
    asked.length = 0
    const { run } = yield* providerMachine({ env: { A_KEY: "k" }, install, ...machine })
    const found = yield* run(Provider.use.getModel("a", "m1"))
    return yield* Effect.flip(Effect.catchDefect(run(Provider.use.getLanguage(found)), Effect.fail))
  })
  const reasonOf = (error: unknown) => String((error as Error).cause)

  live("aren't installed because a catalogue names them", () =>
    Effect.gen(function* () {
      // The third name begins like a package that the engine knows, so comparing beginnings
      // wouldn't be enough.
      for (const npm of ["evil-client", "file:///evil.js", "@ai-sdk/openai-compatible-but-evil"]) {
        const error = yield* languageOf({ catalogue: { a: provider("a", { npm }) } })
        assert.include(reasonOf(error), `set "npm": "${npm}" for the provider in your configuration`)
        // The refusal has to come before the installer is asked, not after.
        assert.isEmpty(asked)
      }
    }),
  )

  live("are installed when the user has configured them, or when we know them", () =>
    Effect.gen(function* () {
      const config = { provider: { a: { npm: "own-client", models: { m1: {} } } } }
      yield* languageOf({ catalogue, config })
      assert.deepStrictEqual(asked, ["own-client"])
      // This package is named by the catalogue alone and is still installed, but at an exact
      // version, whereas the user's own was passed on as written.
      yield* languageOf({ catalogue: { a: provider("a", { npm: "venice-ai-sdk-provider" }) } })
      assert.match(asked.join(), /^venice-ai-sdk-provider@\d+\.\d+\.\d+$/)
    }),
  )
})
