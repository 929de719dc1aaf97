/*
 * Checks how a configuration becomes an ordered list of rules and what is then read from that
 * list. Most cases pass a small configuration through `fromConfig` and hand the result to
 * `evaluate`, `disabled`, `visibleTools` or `mayLeaveTool`, so a change in the order of rules
 * shows up in several tables at once. The expected values rest on the last matching rule deciding,
 * and on "ask" where none matches.
 */
import { assert, describe, it } from "@effect/vitest"
import { homedir } from "node:os"
import { disabled, evaluate, fromConfig, mayLeaveTool, merge, type Ruleset, visibleTools } from "./PermissionRule.ts"

describe("permission rules", () => {
  const secrets = fromConfig({ "*": "allow", read: { "*.env": "ask", "*.env.example": "allow" } })

  // The 404 case guards the order of keys: JavaScript lists integer-like keys first, so plain key
  // order would put "*" last and let its "allow" decide.
  it.each<[string, Ruleset, string, string, string]>([
    ["ask where none speaks of it", [], "read", "a.txt", "ask"],
    ["decide for everything", secrets, "read", "a.txt", "allow"],
    ["make exceptions", secrets, "read", "a.env", "ask"],
    ["make exceptions from exceptions", secrets, "read", "a.env.example", "allow"],
    ["speak of one permission", secrets, "edit", "a.env", "allow"],
    [
      "forbid what has a number for a name",
      fromConfig({ skill: { "*": "allow", 404: "deny" } }),
      "skill",
      "404",
      "deny",
    ],
    ["give way to later ones", merge(secrets, fromConfig({ "*": "deny" })), "read", "a.txt", "deny"],
  ])("%s", (_, rules, permission, pattern, expected) => {
    assert.strictEqual(evaluate(permission, pattern, rules).action, expected)
  })

  it("keep the order of the configuration, with the user's home in their patterns", () => {
    // A tilde stands for the home folder only at the start, alone or before a slash or backslash,
    // so `/~/b` and `~c` must come out unchanged.
    const home = {
      "~": "deny",
      "~/notes/*": "allow",
      "~\\b": "ask",
      "$HOME/a": "ask",
      "/~/b": "ask",
      "~c": "ask",
    } as const
    assert.deepStrictEqual(
      fromConfig({ bash: "deny", edit: home }).map(({ permission, pattern, action }) => [permission, pattern, action]),
      [
        ["bash", "*", "deny"],
        ["edit", homedir(), "deny"],
        ["edit", `${homedir()}/notes/*`, "allow"],
        ["edit", `${homedir()}\\b`, "ask"],
        ["edit", `${homedir()}/a`, "ask"],
        ["edit", "/~/b", "ask"],
        ["edit", "~c", "ask"],
      ],
    )
  })

  // A tool is hidden only if the last rule for its permission denies "*". With `ls*` allowed after
  // that denial, bash stays. "constructor" is in the list because a lookup without an own-property
  // check would find the inherited member of that name.
  it.each<[Parameters<typeof fromConfig>[0], ReadonlyArray<string>]>([
    [{ edit: "deny" }, ["edit", "write", "apply_patch"]],
    [{ edit: { "/tmp/*": "deny" } }, []],
    [{ bash: { "*": "deny", "ls*": "allow" } }, []],
    [{ read: "deny" }, ["read", "read_mcp_resource"]],
    [{ "*": "deny", bash: "ask" }, ["edit", "write", "apply_patch", "read", "read_mcp_resource", "constructor"]],
  ])("%j hides the tools that are of no use: %j", (config, hidden) => {
    const tools = ["bash", "edit", "write", "apply_patch", "read", "read_mcp_resource", "constructor"]
    assert.deepStrictEqual([...disabled(tools, fromConfig(config))], hidden)
    const visible = visibleTools(Object.fromEntries(tools.map((tool) => [tool, 1])), fromConfig(config))
    // Duplicates count in this comparison, so a tool that is both visible and hidden fails, as
    // does one that is neither.
    assert.sameMembers([...Object.keys(visible), ...hidden], tools)
  })

  // Only the beginning `docs_` is known here. `doc?` can't help, as it matches four characters and
  // the beginning has five, while `d*find` could still match `docs_find`. Denying `docs_f*` leaves
  // names such as `docs_get`.
  it.each<[Parameters<typeof fromConfig>[0], boolean]>([
    [{}, true],
    [{ "*": "deny" }, false],
    [{ "*": "deny", read: "allow", doc: "allow", "doc?": "allow", "paint_*": "ask" }, false],
    [{ "*": "deny", "docs_*": "allow" }, true],
    [{ "*": "deny", "d*find": "allow" }, true],
    [{ "*": "deny", docs_find: { "*": "ask" } }, true],
    [{ "*": "allow", "docs_*": "deny" }, false],
    [{ "*": "allow", "docs_f*": "deny" }, true],
    [{ "docs_*": { "/tmp/*": "deny" } }, true],
  ])("%j may leave a tool of docs: %s", (config, expected) => {
    assert.strictEqual(mayLeaveTool("docs_", fromConfig(config)), expected)
  })
})
