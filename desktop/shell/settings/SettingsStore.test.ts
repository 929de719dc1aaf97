/*
 * Tests the stores against real files in the test application's user-data folder. getStore makes a
 * new SettingsStore at each call, so a value that is read back has gone through the file and not
 * through memory. The later tests cover two stores on one file, a writing process that is killed,
 * and files that an editor or a broken write has left behind.
 */
import { spawn } from "node:child_process"
import { once } from "node:events"
import { readdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, it, onTestFinished } from "vitest"
import { testApplication } from "../testing/testApplication.ts"
import { getStore, removeStoreFile, removeStoreFileIfEmpty } from "./getStore.ts"
import { SettingsStore } from "./SettingsStore.ts"

it("keys are taken as they are, and values come back as they were", () => {
  using application = testApplication()
  // "a.b" beside "a" would clash if dots were read as paths, and "constructor" would be found on a
  // plain object without being set.
  const values = { "a.b": { c: [1, null, "two"] }, a: 1, __proto__name: false, constructor: "x" }
  for (const [key, value] of Object.entries(values)) getStore().set(key, value)
  expect(getStore().keys()).toEqual(Object.keys(values))
  expect(getStore().get("a.b")).toEqual({ c: [1, null, "two"] })
  // Inherited names aren't found, since the store looks keys up in a Map.
  expect(getStore().get("toString")).toBeUndefined()
  getStore().delete("a")
  expect(JSON.parse(readFileSync(join(application.userData, "tessaret.settings"), "utf8"))).not.toHaveProperty("a")
  getStore().clear()
  expect(getStore().keys()).toEqual([])
})

// The last name begins like that of a draft, so a check of the beginning alone would let it
// through. The backslash is refused on every system.
it.each([...["", ".", "..", "../settings", "a/b", "a\\b"], "tessaret.draft./../../other.dat"])(
  "a name never leads out of the folder: %j",
  async (name) => {
    using _application = testApplication()
    expect(() => getStore(name)).toThrow("Not a name of a settings store")
    expect(() => removeStoreFile(name)).toThrow("Not a name of a settings store")
    // Rejects where the other two throw, because an async function turns the error into a
    // rejection.
    await expect(removeStoreFileIfEmpty(name)).rejects.toThrow("Not a name of a settings store")
  },
)

it("two windows that write to one store lose nothing, even while it is being tidied away", async () => {
  using _application = testApplication()
  const name = "tessaret.workspace.plan.dat"
  // Two objects with the same path stand for two windows; they share nothing but the file.
  const [one, other] = [getStore(name), getStore(name)]
  const steps = Array.from({ length: 20 }, (_, step) => step)
  const writing = (store: SettingsStore, window: string) =>
    steps.map(async (step) => {
      // Puts off each write to a microtask, so the writes of both stores are pending before the
      // first one runs. Each set then reads, changes and replaces the file without a pause, which
      // gives 20 + 20 = 40 keys.
      await Promise.resolve()
      store.set(`${window}${step}`, step)
    })
  await Promise.all([...writing(one, "one"), ...writing(other, "other")])
  expect(one.keys()).toHaveLength(40)

  one.clear()
  // Not awaited yet: the look and the removal happen before the call returns, so the next set
  // creates the file anew. A removal that came later would take the draft with it.
  const tidying = removeStoreFileIfEmpty(name)
  other.set("draft", "new")
  await tidying
  expect(one.get("draft")).toBe("new")
})

it("a store survives a kill in the middle of a write", async () => {
  using application = testApplication()
  const path = join(application.userData, "tessaret.settings")
  // Writes without end, each time 5,000 copies of one number. A file cut short would fail to
  // parse, and a mix of two writes would hold two numbers.
  const script = `
    import { SettingsStore } from ${JSON.stringify(new URL("./SettingsStore.ts", import.meta.url).href)}
    const store = new SettingsStore(${JSON.stringify(path)})
    for (let count = 0; ; count++) {
      store.set("values", Array(5_000).fill(count))
      if (count === 0) console.log("writing")
    }`
  const child = spawn(process.execPath, ["--input-type=module", "--eval", script])
  // The script has no end of its own, so a failed expectation would otherwise leave the process
  // running.
  onTestFinished(() => void child.kill("SIGKILL"))
  // The script prints after its first write, so the file exists from here on.
  await once(child.stdout, "data")
  const isWhole = () => {
    const values = new Set((JSON.parse(readFileSync(path, "utf8")) as { values: number[] }).values)
    return values.size === 1
  }
  // A kill leaves what a reader would find at that moment, so many readers stand for many kills.
  for (let reads = 0; reads < 100; reads++) expect(isWhole()).toBe(true)
  child.kill("SIGKILL")
  // Waits for the end of the process, so nothing else writes to the file during the last checks.
  await once(child, "exit")
  expect(isWhole()).toBe(true)
  new SettingsStore(path).set("after", true)
  // "values" would be missing if the file had been taken for damaged.
  expect(new SettingsStore(path).keys()).toEqual(["values", "after"])
})

it("an editor's mark in front of the settings changes nothing", () => {
  using application = testApplication()
  // JSON.parse refuses a leading byte order mark, so the store has to strip it first.
  writeFileSync(join(application.userData, "tessaret.settings"), '\uFEFF{ "windowIds": ["a"] }')
  expect(getStore().get("windowIds")).toEqual(["a"])
})

it("a damaged file doesn't keep the application from starting, and is kept", () => {
  using application = testApplication()
  const damaged = '{ "windowIds": ["a'
  writeFileSync(join(application.userData, "tessaret.settings"), damaged)
  expect(getStore().get("windowIds")).toBeUndefined()
  // Reading leaves the damaged file where it is; this first change renames it before writing a new
  // one.
  getStore().set("windowIds", [])
  expect(getStore().get("windowIds")).toEqual([])
  expect(readdirSync(application.userData)).toEqual(["tessaret.settings", "tessaret.settings.damaged"])
  expect(readFileSync(join(application.userData, "tessaret.settings.damaged"), "utf8")).toBe(damaged)
})
