/*
 * Checks how a module's default export is judged before a plugin starts: its shape, its id, and
 * whether it is left to another engine. Shape and id are tested directly on made-up values, with
 * no file read. The last test goes through applyPlugin, where the skipping is decided before the
 * shape is checked.
 */
import { applyPlugin } from "./applyPlugin.ts"
import type { PluginInput } from "./PluginHooks.ts"
import type { Loaded } from "./PluginLoader.ts"
import { assert, describe, it } from "@effect/vitest"
import { rejects } from "node:assert/strict"
import { readPluginId, readV1Plugin, resolvePluginId } from "./PluginModule.ts"

const server = async () => ({})

describe("the default export of a plugin", () => {
  it.each<[what: string, value: unknown, message: string]>([
    ["only an id", { id: "a" }, "Plugin p must default export an object with server()"],
    ["a server that is no function", { server: undefined }, "Plugin p has invalid server export"],
    ["a tui that is no function", { tui: 1 }, "Plugin p has invalid tui export"],
    ["both", { server, tui: server }, "Plugin p must default export either server() or tui(), not both"],
  ])("can't have %s", (_, value, message) => {
    // Each value has a member id, server or tui, so "detect" can't pass it over as an older plugin
    // and fails just as "strict" does. A server key that holds undefined still counts as present.
    for (const mode of ["strict", "detect"] as const)
      assert.throws(() => readV1Plugin({ default: value }, "p", "server", mode), message)
  })

  it("that is something else can belong to an older plugin", () => {
    for (const value of [undefined, server, [server], { other: server }])
      assert.isUndefined(readV1Plugin({ default: value }, "p", "server", "detect"))
    // The mode is "strict" when left out, so the bare function that gave nothing above is an error
    // here.
    assert.throws(
      () => readV1Plugin({ default: server }, "p", "server"),
      "Plugin p must default export an object with server()",
    )
  })
})

describe("the id of a plugin", () => {
  it("is a text with something in it", () => {
    assert.strictEqual(readPluginId(" a ", "p"), "a")
    assert.isUndefined(readPluginId(undefined, "p"))
    assert.throws(() => readPluginId(7, "p"), "Plugin p has invalid id type number")
    assert.throws(() => readPluginId(" ", "p"), "Plugin p has an empty id")
  })

  it("is the package's name where it gives none, but a path has no name", async () => {
    // Handing over the manifest keeps resolvePluginId from reading one under /p.
    const named = (name: unknown) => ({ dir: "/p", pkg: "/p/package.json", json: { name } })
    assert.strictEqual(await resolvePluginId("npm", "p", "/p", undefined, named(" acme ")), "acme")
    assert.strictEqual(await resolvePluginId("npm", "p", "/p", "own", named("acme")), "own")
    await rejects(resolvePluginId("npm", "p", "/p", undefined, named(" ")), {
      message: "Plugin package /p/package.json is missing name",
    })
    // A path without an id fails before the manifest is looked at, so the name "acme" doesn't
    // help.
    await rejects(resolvePluginId("file", "p", "/p", undefined, named("acme")), {
      message: "Path plugin p must export id",
    })
  })
})

it("a plugin of the engine's next generation is left to that", async () => {
  const hooks: Array<object> = []
  // Either function beside a text id is enough. Without the skip, readV1Plugin would throw, as
  // there is no server member.
  for (const member of ["effect", "setup"]) {
    const mod = { default: { id: "acme", [member]: () => assert.fail("it ran") } }
    await applyPlugin({ mod, spec: "acme", source: "file" } as unknown as Loaded, {} as PluginInput, hooks)
  }
  assert.deepStrictEqual(hooks, [])
})
