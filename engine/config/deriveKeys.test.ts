/*
 * Runs `deriveKeys` on small configurations, one table row for each case, and compares only the
 * keys that the row expects. A row holds its title, the configuration, what differs from `quiet`,
 * and the expected part of the result.
 */
import { assert, it } from "@effect/vitest"
import { deriveKeys, type Surroundings } from "./deriveKeys.ts"
import type { MergedConfig } from "./MergedConfig.ts"

/**
 * Adds nothing but a name, so any other change comes from the row itself.
 */
const quiet: Surroundings = { username: "ada", disableAutocompact: false, disablePrune: false }

it.each<[string, MergedConfig, Partial<Surroundings>, MergedConfig]>([
  [
    "tools yield to permissions",
    { tools: { write: false, bash: true }, permission: { edit: "ask" } },
    {},
    { permission: { edit: "ask", bash: "allow" } },
  ],
  [
    "the environment's permissions win",
    { permission: { bash: "allow", edit: "ask" } },
    { permission: { bash: "deny" } },
    { permission: { bash: "deny", edit: "ask" } },
  ],
  [
    "a mode is a primary agent",
    { mode: { review: { mode: "subagent", prompt: "p", options: {}, permission: {} } } },
    {},
    { agent: { review: { mode: "primary", prompt: "p", options: {}, permission: {} } } },
  ],
  ["the user has a name", { username: "" }, {}, { username: "ada" }],
  ["autoshare shares", { autoshare: true }, {}, { share: "auto" }],
  ["share goes before autoshare", { autoshare: true, share: "manual" }, {}, { share: "manual" }],
  [
    "the environment switches compaction off",
    { compaction: { auto: true, reserved: 5 } },
    { disableAutocompact: true, disablePrune: true },
    { compaction: { auto: false, reserved: 5, prune: false } },
  ],
])("%s", (_, config, surroundings, expected) => {
  // Each expected key must match whole, but further keys are ignored: `tools` and `mode` are still
  // in the result, as is the username.
  assert.deepInclude(deriveKeys(config, { ...quiet, ...surroundings }), expected)
})
