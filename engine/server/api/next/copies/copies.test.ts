import { existsSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { at } from "../../../../git/testing/TestRepository.ts"
import { openServer } from "../../../testing/openServer.ts"

it("another program copies a project, and loses no changes when it removes the copy", async () => {
  await using engine = await openServer()
  const { root: folder, git, commit } = at(engine.folder({ "a.txt": "a" }))
  git("init", "--quiet")
  commit({})
  const { project } = (await engine.ask(folder, "GET /api/location")).body
  const path = `/experimental/project/${project.id}/copy`
  const ask = async (request: string, input?: object) => {
    const { status, body } = await engine.ask(folder, request, input)
    return [status, body && (body.data ?? body)]
  }
  const directory = join(folder, "..", "copies")
  const wanted = { directory, strategy: "git_worktree", name: "feature" }
  const copy = join(directory, "feature")
  expect(await ask(`POST ${path}`, wanted)).toEqual([200, { directory: copy }])
  expect(await ask(`POST ${path}`, wanted)).toEqual([200, { directory: `${copy}-2` }])
  expect(await ask(`POST ${path}`, { ...wanted, strategy: "none" })).toEqual([
    400,
    { message: "Project copy strategy unavailable: none" },
  ])
  expect(await ask(`POST ${path}`, { ...wanted, directory: "copies" })).toEqual([
    400,
    { message: "Invalid project copy directory: copies/feature" },
  ])
  writeFileSync(join(copy, "b.txt"), "b")
  expect(await ask(`DELETE ${path}`, { directory: copy })).toMatchObject([400, { forceRequired: true }])
  expect(existsSync(join(copy, "b.txt"))).toBe(true)
  expect(await ask(`DELETE ${path}`, { directory: copy, force: true })).toEqual([204, ""])
  expect(existsSync(copy)).toBe(false)
  expect(await ask(`DELETE ${path}`, { directory: folder })).toEqual([
    400,
    { message: `Invalid project copy directory: ${folder}` },
  ])
  expect(await ask(`POST ${path}/refresh`)).toEqual([204, ""])
})
