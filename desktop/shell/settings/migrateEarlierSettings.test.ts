/*
 * Tests where the earlier settings are looked for and how they are copied into today's stores.
 * Each migration runs from a temporary folder into the stores of a test application, with a logger
 * whose calls show what became of each file. Both migration tests call migrate twice, since what
 * matters is whether the first run left the mark that stops the second.
 */
import { symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, it, vi } from "vitest"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { testApplication } from "../testing/testApplication.ts"
import { getStore } from "./getStore.ts"
import { migrate, tauriDir } from "./migrateEarlierSettings.ts"

// Covers each system with its variable set and unset; macOS has none.
it.each([
  ["darwin", {}, "/home/ada/Library/Application Support/id"],
  ["win32", { APPDATA: "/roaming" }, "/roaming/id"],
  ["win32", {}, "/home/ada/AppData/Roaming/id"],
  ["linux", { XDG_DATA_HOME: "/data" }, "/data/id"],
  ["linux", {}, "/home/ada/.local/share/id"],
] as const)("on %s with %j the earlier settings lie in %s", (platform, env, expected) => {
  expect(tauriDir("id", "/home/ada", env, platform)).toBe(expected)
})

const workspace = "tessaret.workspace.plan.dat"

it("settings are taken over once, and never replace one of today", () => {
  using _application = testApplication()
  // Only the first four are read: "other.json" has the wrong ending and "folder.dat" is a folder.
  // "damaged.dat" and "list.dat" bring a warning but don't keep the migration from counting as
  // done.
  using earlier = temporaryFolder({
    "tessaret.settings.dat": '{"a.b":1,"defaultServerUrl":"old"}',
    [workspace]: '{"open":["x"]}',
    "damaged.dat": "{",
    "list.dat": "[1]",
    "other.json": '{"c":1}',
    "folder.dat/x": "",
  })
  // Set before the migration, so the earlier "old" must be skipped.
  getStore().set("defaultServerUrl", "new")
  const logger = { log: vi.fn(), warn: vi.fn() }
  migrate(earlier.path, logger)
  expect(getStore().get("a.b")).toBe(1)
  expect(getStore().get("defaultServerUrl")).toBe("new")
  expect(getStore(workspace).get("open")).toEqual(["x"])
  // Sorted, because the order in which the folder is listed doesn't matter here.
  expect(logger.warn.mock.calls.map(([, name]) => name).toSorted()).toEqual(["damaged.dat", "list.dat"])
  const lists = { migrated: ["a.b"], skipped: ["defaultServerUrl"] }
  const line = ["tauri migration: migrated", "tessaret.settings.dat", "→", "tessaret.settings", lists]
  expect(logger.log).toHaveBeenCalledWith(...line)

  // If the second run copied again, this key would come back.
  getStore().delete("a.b")
  logger.log.mockClear()
  migrate(earlier.path, logger)
  expect(logger.log.mock.calls).toEqual([["tauri migration: already done, skipping"]])
  expect(getStore().get("a.b")).toBeUndefined()
})

it("a file that can't be read now is tried again at the next start", () => {
  using _application = testApplication()
  using earlier = temporaryFolder({ "tessaret.settings.dat": '{"a":1}' })
  const link = join(earlier.path, workspace)
  // The link leads to a file that doesn't exist yet. It is listed, but reading it fails with
  // something other than a SyntaxError, so the mark isn't set.
  symlinkSync(join(earlier.path, "away"), link)
  const logger = { log: vi.fn(), warn: vi.fn() }
  migrate(earlier.path, logger)
  expect(getStore().get("a")).toBe(1)
  // Now the link can be read. The second run skips "a", which is already there, copies "open" and
  // sets the mark.
  writeFileSync(join(earlier.path, "away"), '{"open":true}')
  migrate(earlier.path, logger)
  expect(getStore(workspace).get("open")).toBe(true)
  expect(getStore().get("tauriMigrated")).toBe(true)
})
