import { assert, it } from "@effect/vitest"
import { Effect, Layer, type Scope } from "effect"
import { join } from "node:path"
import { vi } from "vitest"
import { AbsolutePath } from "../../foundation/database/storedPath.ts"
import * as Global from "../../foundation/environment/Global.ts"
import * as Location from "../../foundation/event/Location.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { ProjectID } from "../../foundation/identifier/ProjectID.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import * as Account from "../Account.ts"
import * as Policy from "../Policy.ts"
import * as ConfigV2 from "./ConfigV2.ts"

/** Reads what configures "project/app" on a machine with these files. */
const configurationWith = Effect.fnUntraced(function* (
  files: Readonly<Record<string, string | object>>,
  env: Readonly<Record<string, string>> = {},
  directory = "project/app",
) {
  const fs = yield* FSUtil.Service
  const root = yield* fs.realPath(yield* fs.makeTempDirectoryScoped())
  const at = (path: string) => AbsolutePath.make(join(root, path))
  yield* fs.ensureDir(at("project/app"))
  for (const [path, content] of Object.entries(files))
    yield* fs.writeWithDirs(at(path), typeof content === "string" ? content : JSON.stringify(content))
  for (const [name, value] of Object.entries({ TESSARET_TEST_MANAGED_CONFIG_DIR: at("managed"), ...env }))
    vi.stubEnv(name, value)
  yield* Effect.addFinalizer(() => Effect.sync(() => vi.unstubAllEnvs()))
  const location = { directory: at(directory), project: { id: ProjectID.make("p"), directory: at("project") } }
  const directories = { ...Global.Path, home: at("home"), data: at("data"), config: at("config"), state: at("state") }
  const services = yield* Layer.build(
    LayerNode.compile(LayerNode.group([Policy.node, ConfigV2.node]), [
      [Global.node, Global.layerOf(directories)],
      [Account.node, Account.layer],
      [Location.node, Layer.succeed(Location.Service, location)],
    ]),
  )
  return yield* Effect.gen(function* () {
    const entries = yield* ConfigV2.use.entries()
    return {
      entries,
      places: entries.map(({ path }) => path?.slice(root.length + 1)),
      faults: (yield* ConfigV2.use.faults()).map(({ data }) => JSON.stringify(data)),
      mayUse: (provider: string) =>
        Effect.provideContext(Policy.use.evaluate("provider.use", provider, "allow"), services),
    }
  }).pipe(Effect.provideContext(services))
})

const live = (name: string, test: () => Effect.Effect<void, unknown, FSUtil.Service | Scope.Scope>) =>
  it.live(name, () => test().pipe(Effect.scoped, Effect.provide(LayerNode.compile(FSUtil.node))))

live("nearer files come later, configuration folders after them, and administrators have the last word", () =>
  Effect.gen(function* () {
    const model = (name: string) => ({ model: `a/${name}` })
    const { entries, places } = yield* configurationWith(
      {
        "managed/tessaret.json": { shell: "managed" },
        "project/app/tessaret.jsonc": `{ "model": "a/near", } // with comments`,
        "project/app/tessaret.json": model("json"),
        "project/app/.tessaret/tessaret.json": model("folder"),
        "project/.tessaret/tessaret.json": model("outer folder"),
        "project/tessaret.json": model("far"),
        "home/.tessaret/other": "",
        "config/tessaret.json": { shell: "{env:MY_SHELL}", username: "Ada" },
      },
      { MY_SHELL: "fish", TESSARET_CONFIG_CONTENT: `{ "model": "a/host" }`, TESSARET_PERMISSION: `"ask"` },
    )
    assert.deepStrictEqual(places, [
      ...["config/tessaret.json", "config"],
      ...["project/tessaret.json", "project/app/tessaret.json", "project/app/tessaret.jsonc"],
      ...["project/.tessaret/tessaret.json", "project/.tessaret"],
      ...["project/app/.tessaret/tessaret.json", "project/app/.tessaret", "home/.tessaret"],
      ...[undefined, undefined],
      "managed/tessaret.json",
    ])
    assert.strictEqual(ConfigV2.latest(entries.slice(0, 1), "shell"), "fish")
    assert.strictEqual(ConfigV2.latest(entries, "shell"), "managed")
    assert.strictEqual(ConfigV2.latest(entries, "model"), "a/host")
    assert.strictEqual(ConfigV2.latest(entries, "username"), "Ada")
    const permissions = ConfigV2.latest(entries, "permissions")
    assert.deepStrictEqual(permissions, [{ action: "*", resource: "*", effect: "ask" }])
    assert.isUndefined(ConfigV2.latest(entries, "default_agent"))
  }),
)

live("the engine's own configuration folder is no project, and a project's files can be ignored", () =>
  Effect.gen(function* () {
    const files = { "config/tessaret.json": {}, "tessaret.json": {}, "project/tessaret.json": {} }
    assert.deepStrictEqual((yield* configurationWith(files, {}, "config")).places, ["config/tessaret.json", "config"])
    const ignored = yield* configurationWith(files, { TESSARET_DISABLE_PROJECT_CONFIG: "1" })
    assert.deepStrictEqual(ignored.places, ["config/tessaret.json", "config"])
  }),
)

live("a wrong value costs a document no more than its key, and is reported without secrets", () =>
  Effect.gen(function* () {
    const { entries, faults } = yield* configurationWith({
      "project/tessaret.json": { agents: { a: { steps: 0 } }, permissions: [], unknown: 1, username: "kept" },
      "project/app/tessaret.json": { provider: { a: { options: { apiKey: "hidden" }, npm: 1 } }, model: "a/b" },
      "project/app/tessaret.jsonc": `{ "apiKey": "hidden", ]`,
      "config/tessaret.json": `[1]`,
    })
    assert.strictEqual(ConfigV2.latest(entries, "username"), "kept")
    assert.strictEqual(ConfigV2.latest(entries, "model"), "a/b")
    assert.lengthOf(faults, 4)
    assert.notInclude(faults.join(), "hidden")
  }),
)

live("what is forbidden stays forbidden, whoever allows it further inside", () =>
  Effect.gen(function* () {
    const policy = (resource: string, effect: string) => ({ action: "provider.use", resource, effect })
    const { mayUse } = yield* configurationWith({
      "managed/tessaret.json": { disabled_providers: ["managed"] },
      "config/tessaret.json": {
        experimental: { policies: [policy("*", "deny"), policy("user", "allow"), policy("managed", "allow")] },
      },
      "project/tessaret.json": { experimental: { policies: [policy("*", "allow")] } },
    })
    const verdicts = yield* Effect.forEach(["user", "managed", "other"], mayUse)
    assert.deepStrictEqual(verdicts, ["allow", "deny", "deny"])
  }),
)
