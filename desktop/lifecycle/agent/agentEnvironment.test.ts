import { pathToFileURL } from "node:url"
import { expect, it } from "vitest"
import { resolveVanteloAgentEnvironment, withVanteloServerPlugin } from "./agentEnvironment.ts"
import { createVanteloAgentRuntimeApplier } from "./createVanteloAgentRuntimeApplier.ts"

const options = {
  pluginBundlePath: "/app/plugin.mjs",
  skillParentPath: "/app/skills",
  manifestPath: "/app/manifest.json",
  userDataRoot: "/data",
  bundledRoot: "/app/packs",
  pythonExecutable: "/usr/bin/python3",
  databasePath: "/data/vantelo.db",
}
const extended = (content?: object) => {
  const environment = { OTHER: "kept", ...(content && { TESSARET_CONFIG_CONTENT: JSON.stringify(content) }) }
  const { TESSARET_CONFIG_CONTENT, ...rest } = withVanteloServerPlugin(environment, options)
  expect(rest).toEqual({ OTHER: "kept" })
  return JSON.parse(TESSARET_CONFIG_CONTENT!) as unknown
}

it("the engine's configuration keeps what it had, and gains the product's plugin and skill", () => {
  const { pluginBundlePath, skillParentPath, ...plugin } = options
  const entry = [pathToFileURL(pluginBundlePath).href, plugin]
  expect(extended()).toEqual({ plugin: [entry], skills: { paths: [skillParentPath] } })
  const before = { model: "acme/large", plugin: ["own"], skills: { paths: ["/app/skills", "/mine"] } }
  expect(extended(before)).toEqual({ ...before, plugin: ["own", entry] })
})

it.each([
  [[], "Tessaret configuration must be an object"],
  [{ plugin: {} }, "Tessaret plugins must be an array"],
  [{ skills: [] }, "Tessaret skills configuration must be an object"],
  [{ skills: { paths: [1] } }, "Tessaret skill paths must be an array of strings"],
])("%j is no configuration to extend", (content, message) => expect(() => extended(content)).toThrow(message))

it("relative places are refused, and the user's settings come before the surroundings", () => {
  expect(() => withVanteloServerPlugin({}, { ...options, databasePath: "a.db" })).toThrow(
    "databasePath must be absolute",
  )
  const configured = { TESSARET_AUTH_CONTENT: "{}" }
  expect(resolveVanteloAgentEnvironment(configured, { TESSARET_CONFIG_CONTENT: "x" })).toBe(configured)
  expect(resolveVanteloAgentEnvironment(undefined, { TESSARET_CONFIG_CONTENT: "x", HOME: "/" })).toEqual({
    TESSARET_CONFIG_CONTENT: "x",
  })
  expect(resolveVanteloAgentEnvironment(undefined, { TESSARET_CONFIG_CONTENT: "" })).toBeUndefined()
})

it("new settings wait for the agent, are applied once, and are given up when it never rests", async () => {
  let [busy, reloads] = [3, 0]
  const told: string[] = []
  const applier = (maxWaitMs: number) =>
    createVanteloAgentRuntimeApplier({
      isBusy: () => busy-- > 0,
      reload: async () => void (reloads++ === 1 && (await Promise.reject(new Error("no")))),
      onReloaded: () => told.push("reloaded"),
      onDeferred: () => told.push("deferred"),
      onError: () => told.push("failed"),
      delay: async () => {},
      maxWaitMs,
    })
  const patient = applier(60_000)
  const first = patient.schedule()
  expect(patient.schedule()).toBe(first)
  expect(await first).toBe(true)
  expect(await patient.schedule()).toBe(false)
  busy = Infinity
  expect(await applier(0).schedule()).toBe(false)
  expect([reloads, told]).toEqual([2, ["reloaded", "failed", "deferred"]])
})

it("a change that comes while the engine starts is applied too", async () => {
  let [setting, seen] = ["old", ""]
  const applier = createVanteloAgentRuntimeApplier({
    isBusy: () => false,
    async reload() {
      seen = setting
      if (setting === "old") void change("new")
    },
  })
  const change = (next: string) => {
    setting = next
    return applier.schedule()
  }
  expect(await change("old")).toBe(true)
  expect(seen).toBe("new")
})
