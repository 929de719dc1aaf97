/*
 * Tests which files count as stores of drafts or workspaces, when one counts as empty, and what a
 * cleanup removes. The files are real ones in temporary folders, and addFile sets their time of
 * change relative to a fixed now, so the results don't depend on when or how fast the tests run.
 */
import { existsSync, readdirSync, symlinkSync, utimesSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { cleanupStoreFiles, deleteStoreFileIfEmpty, storeKind } from "./storeFiles.ts"

const day = 24 * 60 * 60 * 1000
const now = Date.parse("2026-09-12T10:00:00Z")

/**
 * The age is in milliseconds, while utimesSync takes seconds.
 */
const addFile = (folder: string, name: string, text: string, age = 0) => {
  writeFileSync(join(folder, name), text)
  utimesSync(join(folder, name), now / 1000, (now - age) / 1000)
}

// The part between kind and ending may contain dots but needs at least one character, which
// "tessaret.draft..dat" lacks.
it.each([
  ["tessaret.draft.a.dat", "draft"],
  ["tessaret.workspace.a.b.dat", "workspace"],
  ["tessaret.draft..dat", undefined],
  ["tessaret.window.a.dat", undefined],
  ["tessaret.settings", undefined],
])("%s is a store of kind %s", (name, kind) => {
  expect(storeKind(name)).toBe(kind)
})

// 128 bytes is the largest size that can count as empty, so the same white space with one byte
// more stays. What doesn't parse stays too.
it.each([
  ["an empty object", "{ }\n", true],
  ["white space", " ".repeat(128), true],
  ["too much white space", " ".repeat(129), false],
  ["an empty list", "[]", false],
  ["null", "null", false],
  ["a key", '{"a":1}', false],
  ["half a document", "{", false],
])("a store with %s is removed as empty: %#", async (_content, text, isEmpty) => {
  using folder = temporaryFolder()
  const name = "tessaret.workspace.a.dat"
  addFile(folder.path, name, text)
  expect(await deleteStoreFileIfEmpty(folder.path, name)).toBe(isEmpty)
  expect(existsSync(join(folder.path, name))).toBe(!isEmpty)
})

it("a start removes what is empty, old drafts, and all but the 100 latest", async () => {
  using folder = temporaryFolder()
  // Each draft is a millisecond older than the one before, so numbers 0 to 99 are the 100 latest,
  // and 100 and 101 have to go.
  for (let number = 0; number < 102; number++) addFile(folder.path, `tessaret.draft.${number}.dat`, '{"a":1}', number)
  // One day past the 30 that a draft is kept.
  addFile(folder.path, "tessaret.draft.old.dat", '{"a":1}', 31 * day)
  // Age counts for drafts only, so this one stays.
  addFile(folder.path, "tessaret.workspace.old.dat", '{"a":1}', 900 * day)
  addFile(folder.path, "tessaret.workspace.empty.dat", "{}")
  // Empty, but of no kind, so it is neither counted nor removed.
  addFile(folder.path, "tessaret.settings", "")
  // A link to itself. It has the name of a draft but is no regular file, so it isn't counted
  // either.
  symlinkSync("tessaret.draft.link.dat", join(folder.path, "tessaret.draft.link.dat"))
  const { scanned, deleted } = await cleanupStoreFiles(folder.path, now)
  // 102 numbered drafts, the old one and two workspaces.
  expect(scanned).toBe(105)
  expect(deleted.toSorted()).toEqual([
    "tessaret.draft.100.dat",
    "tessaret.draft.101.dat",
    "tessaret.draft.old.dat",
    "tessaret.workspace.empty.dat",
  ])
  // 107 entries less the 4 removed; the settings and the link are still among them.
  expect(readdirSync(folder.path)).toHaveLength(103)
  expect(await cleanupStoreFiles(join(folder.path, "none"), now)).toEqual({ scanned: 0, deleted: [] })
})
