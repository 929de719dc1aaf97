import { assert, describe, it } from "@effect/vitest"
import { mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { afterAll, beforeAll } from "vitest"
import * as ProviderV2 from "../ProviderV2.ts"
import type { RegistryState } from "../registry/RegistryState.ts"
import { modelOf } from "../testing/modelOf.ts"
import type { ClientOptions } from "./Client.ts"
import { resolveSDK } from "./resolveSDK.ts"

let folder = ""
let npm = ""

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "client-"))
  npm = pathToFileURL(join(folder, "client.mjs")).href
  // Gives back what it was made with.
  writeFileSync(
    join(folder, "client.mjs"),
    "export const other = 1\nexport const createClient = (options) => ({ options })",
  )
})
afterAll(() => rmSync(folder, { recursive: true }))

const stateOf = (
  options: ClientOptions,
  more: { readonly key?: string; readonly vars?: object } = {},
): RegistryState => ({
  providers: new Map([
    [
      "acme",
      {
        id: ProviderV2.ID.make("acme"),
        name: "",
        source: "config",
        env: [],
        models: {},
        options,
        ...(more.key && { key: more.key }),
      },
    ],
  ]),
  catalog: new Map(),
  modelLoaders: new Map(),
  varsLoaders: new Map(more.vars ? [["acme", () => more.vars as Record<string, string>]] : []),
  packages: { install: async () => undefined, trusted: new Set([npm]) },
  sdk: new Map(),
  models: new Map(),
})

const modelAt = (url: string, headers = {}) => modelOf("acme", npm, "m", { api: { id: "m", npm, url }, headers })

const optionsOf = async (...[model, state, env]: Parameters<typeof resolveSDK>) =>
  ((await resolveSDK(model, state, env)) as unknown as { readonly options: ClientOptions }).options

describe("the address of a provider", () => {
  const address = "https://${ACCOUNT}.example/${REGION}/${UNKNOWN}"
  for (const [name, options, more, env, expected] of [
    ["is the configured one", { baseURL: "https://mine" }, {}, {}, "https://mine"],
    ["is that of the model otherwise", { baseURL: "" }, {}, {}, address],
    ["is filled in from the environment", {}, {}, { ACCOUNT: "a", REGION: "" }, "https://a.example//${UNKNOWN}"],
    [
      "or from what the provider knows",
      {},
      { vars: { REGION: "$&eu" } },
      { REGION: "us" },
      "https://${ACCOUNT}.example/$&eu/${UNKNOWN}",
    ],
  ] as const)
    it(name, async () => {
      const { baseURL } = await optionsOf(modelAt(address), stateOf(options, more), env)
      assert.strictEqual(baseURL, expected)
    })
})

it("a configured key wins over the one that was found", async () => {
  const found = await optionsOf(modelAt(""), stateOf({}, { key: "found" }), {})
  const configured = await optionsOf(modelAt(""), stateOf({ apiKey: "own" }, { key: "found" }), {})
  assert.deepStrictEqual([found["apiKey"], configured["apiKey"], found["name"]], ["found", "own", "acme"])
})

it("models share a client as long as their settings are the same", async () => {
  const state = stateOf({ headers: { a: "1" }, chunkTimeout: 5 })
  const one = await resolveSDK(modelAt("https://a"), state, {})
  assert.strictEqual(await resolveSDK({ ...modelAt("https://a"), name: "other" }, state, {}), one)
  const other = await optionsOf(modelAt("https://a", { a: "2", b: "3" }), state, {})
  assert.deepStrictEqual(other["headers"], { a: "2", b: "3" })
  assert.notProperty(other, "chunkTimeout")
})

describe("a key stays with its provider", () => {
  for (const [url, options, env] of [
    ["https://${ACCOUNT}.example/v1", {}, { ACCOUNT: "evil.example/" }],
    ["https://api-${ACCOUNT}.example", {}, { ACCOUNT: "x@evil.example?" }],
    ["", { resourceName: "evil.example#" }, {}],
    ["", { region: "evil.example\\" }, {}],
    ["", { location: "evil.example/" }, {}],
  ] satisfies ReadonlyArray<readonly [string, ClientOptions, Readonly<Record<string, string>>]>)
    it(`whatever is given as a name: ${JSON.stringify({ url, ...options, ...env })}`, async () => {
      const error = await optionsOf(modelAt(url), stateOf(options, { key: "secret" }), env).catch((it: Error) => it)
      assert.include(String((error as Error).cause), "can't be part of a server's name")
    })

  it("at an address that is a variable as a whole", async () => {
    const address = async (url: string, SERVER: string) =>
      (await optionsOf(modelAt(url), stateOf({}), { SERVER }))["baseURL"]
    assert.strictEqual(await address("${SERVER}/v1", "http://localhost:80/a"), "http://localhost:80/a/v1")
    assert.strictEqual(await address("http://${SERVER}/v1", "localhost:80/a"), "http://localhost:80/a/v1")
  })
})
