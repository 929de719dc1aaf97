import { mkdirSync, symlinkSync, truncateSync, utimesSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { temporaryFolder } from "../../../testing/temporaryFolder.ts"
import { collect, EXPORT_WINDOW, MAX_EXPORT_FILE_SIZE } from "./collect.ts"

const now = Date.parse("2026-09-12T10:00:00Z")

it("files count that tell of the last day and are not too large, wherever they lie", () => {
  using folder = temporaryFolder()
  const add = (name: string, { age = 0, size = 0 }) => {
    writeFileSync(join(folder.path, name), "")
    truncateSync(join(folder.path, name), size)
    utimesSync(join(folder.path, name), now / 1000, (now - age) / 1000)
  }
  mkdirSync(join(folder.path, "run"))
  add("run/recent.log", { age: EXPORT_WINDOW })
  add("run/old.log", { age: EXPORT_WINDOW + 1 })
  add("large.log", { size: MAX_EXPORT_FILE_SIZE })
  add("too-large.log", { size: MAX_EXPORT_FILE_SIZE + 1 })
  add("small.heapsnapshot", {})
  symlinkSync(folder.path, join(folder.path, "run/round"))
  symlinkSync("gone", join(folder.path, "run/nowhere"))
  const names = collect(folder.path, "desktop", now).map(({ name }) => name)
  expect(names.toSorted()).toEqual(["desktop/large.log", "desktop/run/recent.log"])
  expect(collect(join(folder.path, "none"), "desktop")).toEqual([])
})
