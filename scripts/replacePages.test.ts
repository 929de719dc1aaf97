import { globSync, mkdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { temporaryFolder } from "../desktop/testing/temporaryFolder.ts"
import { replacePages } from "./replacePages.ts"

it("a page that is open keeps its files while the next one takes its place, and no longer", () => {
  using folder = temporaryFolder()
  const pages = join(folder.path, "dist")
  const built = join(pages, "next")
  const build = (day: number) => {
    mkdirSync(join(built, "assets"), { recursive: true })
    for (const file of ["index.html", "icon.svg", `assets/index-${day}.js`]) {
      writeFileSync(join(built, file), `${day}`)
      utimesSync(join(built, file), new Date(2026, 0, day), new Date(2026, 0, day))
    }
    // As it was on the first day, with its time.
    utimesSync(join(built, "icon.svg"), new Date(2026, 0, 1), new Date(2026, 0, 1))
    replacePages(built, pages)
    return globSync("**/*.*", { cwd: pages }).toSorted()
  }
  const withScripts = (...days: number[]) =>
    [...days.map((day) => join("assets", `index-${day}.js`)), "icon.svg", "index.html"].toSorted()
  expect(build(1)).toEqual(withScripts(1))
  expect(build(2)).toEqual(withScripts(1, 2))
  expect(build(3)).toEqual(withScripts(2, 3))
  expect(readFileSync(join(pages, "index.html"), "utf8")).toBe("3")
})
