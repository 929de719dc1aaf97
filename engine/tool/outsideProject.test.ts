import { symlinkSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { temporaryFolder } from "../../desktop/testing/temporaryFolder.ts"
import { outsideProject } from "./outsideProject.ts"

it("a path leaves the project where it ends, whatever it is called", () => {
  using folder = temporaryFolder({ "project/a.md": "", "other/b.md": "" })
  const at = (path: string) => join(folder.path, path)
  symlinkSync(at("project"), at("known-as"))
  symlinkSync(at("other"), at("project/out"))
  const placeOf = (path: string) => outsideProject(at(path), { directory: at("project"), worktree: at("project") })
  expect(["project/a.md", "known-as/a.md", "known-as/new/c.md"].map(placeOf)).toEqual([undefined, undefined, undefined])
  expect(["other/b.md", "project/out/b.md"].map(placeOf)).toEqual([at("other/b.md"), at("other/b.md")])
  expect(placeOf("known-as/out/b.md")).toBe(at("known-as/out/b.md"))
})
