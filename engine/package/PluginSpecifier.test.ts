import { assert, describe, it } from "@effect/vitest"
import { isDeprecatedPlugin, parsePluginSpecifier, pluginSource } from "./PluginSpecifier.ts"

describe("the specifier of a plugin", () => {
  it.each([
    ["acme", "acme", "latest"],
    ["acme@1.2.0", "acme", "1.2.0"],
    ["acme@next", "acme", "next"],
    ["@acme/plugin", "@acme/plugin", "latest"],
    ["@acme/plugin@^1 || 2", "@acme/plugin", "^1 || 2"],
    ["npm:acme", "acme", "latest"],
    ["npm:acme@*", "acme", "latest"],
    ["npm:@acme/plugin@^1", "@acme/plugin", "^1"],
    ["own@npm:acme@1", "own", "npm:acme@1"],
    ["github:acme/plugin", "github:acme/plugin", ""],
    ["https://acme.example/plugin.tgz", "https://acme.example/plugin.tgz", ""],
    ["no package", "no package", ""],
  ])("%s names the package %s in version %j", (spec, pkg, version) => {
    assert.deepStrictEqual(parsePluginSpecifier(spec), { pkg, version })
    assert.strictEqual(pluginSource(spec), "npm")
  })

  it.each(["file:///plugins/a.ts", "./a.ts", "../a", ".hidden/a.js", "/plugins/a", "C:\\plugins\\a", "d:/plugins/a"])(
    "%s is a path, which stands for itself",
    (spec) => {
      assert.strictEqual(pluginSource(spec), "file")
      assert.deepStrictEqual(parsePluginSpecifier(spec), { pkg: spec, version: "" })
    },
  )

  it("is deprecated wherever it names a package that the engine has taken in", () => {
    assert.isTrue(isDeprecatedPlugin("npm:tessaret-copilot-auth@1"))
    assert.isFalse(isDeprecatedPlugin("tessaret-copilot"))
  })
})
