/*
 * Saves drawn pages and compares three things afterwards: the rows, the files in `svg_output` and
 * the project record. The cases are a page drawn again, two saves at once, a deck that gets
 * shorter and a save that fails. `open` supplies a project with helpers bound to it, and `using`
 * removes its storage at the end.
 */
import { readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import type { SlidePageRole } from "@vantelo/contracts/generatedSlide"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { expect, it } from "vitest"
import { findProject } from "../SqliteProjectRepository.ts"
import { nextState, statusEvent, temporaryStorage } from "../testing/temporaryStorage.ts"
import { LocalGeneratedPages } from "./LocalGeneratedPages.ts"

const open = async () => {
  const storage = temporaryStorage()
  const { id } = await storage.addProject({ workflowType: "quick-generate" })
  const pages = new LocalGeneratedPages(storage.database)
  // Read anew at each call, because every save has to start from the project that the save before
  // it left.
  const project = () => findProject(storage.database, id)!
  const folder = join(project().projectPath, "svg_output")
  // Without `next` the project moves on to a new state with the given page count; with it, that
  // record is saved as it is.
  const save = (pageNumber: number, role: SlidePageRole, svg: string, totalPages = 3, next?: ProjectSnapshot) => {
    const previousProject = project()
    const changed = next ?? nextState(previousProject, { pageCount: totalPages })
    const page = { pageNumber, totalPages, role, svg, pictures: ["logo.png"] }
    return pages.save({ previousProject, project: changed, events: [statusEvent(changed)], page })
  }
  const files = () =>
    Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), "utf8")]))
  return { storage, pages, project, save, files, [Symbol.dispose]: () => storage[Symbol.dispose]() }
}

it("a page takes the place of the one that had its number, and keeps its id", async () => {
  using test = await open()
  const first = await test.save(1, "cover", "one")
  await test.save(2, "content", "two")
  // The new role changes the file name from `01_cover.svg` to `01_section.svg`, so the old file
  // has to be removed rather than overwritten.
  const again = await test.save(1, "section", "new")
  expect(again).toMatchObject({ id: first.id, pageKey: "P01", svgSourcePath: "svg_output/01_section.svg" })
  expect(test.files()).toEqual({ "01_section.svg": "new", "02_content.svg": "two" })
  expect(await test.pages.pageNumbers(test.project().id)).toEqual([1, 2])
  // All three saves name `logo.png`, yet it is listed once.
  expect(test.storage.database.prepare("SELECT name, path FROM resources").all()).toEqual([
    { name: "logo.png", path: "images/logo.png" },
  ])
})

it("a page that is saved twice at once is one page, and keeps its file", async () => {
  using test = await open()
  const same = test.project()
  // `save` doesn't wait between looking up the id and writing the row, so the later one finds the
  // row of the earlier and takes over its id. The file of the role that lost is tidied away.
  const saved = await Promise.all((["cover", "section"] as const).map((role) => test.save(1, role, role, 3, same)))
  expect(new Set(saved.map(({ id }) => id)).size).toBe(1)
  expect(await test.pages.pageNumbers(same.id)).toEqual([1])
  expect(Object.keys(test.files())).toHaveLength(1)
})

it("a shorter deck has no pages beyond its end", async () => {
  using test = await open()
  for (const number of [1, 2, 3]) await test.save(number, "content", String(number))
  // With a page count of 2, page 3 loses its row and its file, though only page 1 is saved.
  await test.save(1, "content", "new", 2)
  expect(test.files()).toEqual({ "01_content.svg": "new", "02_content.svg": "2" })
  expect(await test.pages.pageNumbers(test.project().id)).toEqual([1, 2])
})

it("a page that can't be saved leaves everything as it was", async () => {
  using test = await open()
  await test.save(1, "cover", "one")
  const before = [test.files(), test.project()]
  // Makes every insert of an event fail, so that the save breaks off in the middle of its work.
  test.storage.database.exec(
    "CREATE TRIGGER full BEFORE INSERT ON project_events BEGIN SELECT raise(ABORT, 'disk full'); END",
  )
  await expect(test.save(1, "content", "new")).rejects.toThrow("disk full")
  // The whole folder is compared, so a leftover `01_content.svg` or temporary file would show as
  // well.
  expect([test.files(), test.project()]).toEqual(before)
})
