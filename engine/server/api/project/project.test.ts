import { rmSync } from "node:fs"
import { expect, it } from "vitest"
import { openServer } from "../../testing/openServer.ts"

it("a directory becomes a repository, and whoever has the answer works in its project", async () => {
  await using engine = await openServer()
  const folder = engine.folder()
  const ask = async (request: string, body?: unknown) => (await engine.ask(folder, request, body)).body
  expect(await ask("GET /project/current")).toMatchObject({ worktree: "/" })
  const project = await ask("POST /project/git/init")
  expect(project).toMatchObject({ worktree: folder, vcs: "git" })
  expect(await ask("GET /path")).toMatchObject({ worktree: folder })
  expect(await ask("POST /project/git/init")).toMatchObject({ id: project.id })
  await ask(`PATCH /project/${project.id}`, { name: "Deck", icon: { color: "red" } })
  const changed = await ask(`PATCH /project/${project.id}`, { icon: { override: "star" } })
  expect(changed).toMatchObject({ name: "Deck", icon: { color: "red", override: "star" } })
  expect(await ask("GET /project")).toContainEqual(changed)
  expect(await ask("GET /project/nobody/directories")).toEqual([])
  expect(await ask("PATCH /project/nobody", { name: "Deck" })).toMatchObject({ message: "Project not found: nobody" })
})

it("directories without a commit share a record, and still each becomes a repository of its own", async () => {
  await using engine = await openServer()
  const folders = [engine.folder(), engine.folder()]
  const askEach = (request: string) =>
    Promise.all(folders.map(async (folder) => (await engine.ask(folder, request)).body))
  await askEach("GET /project/current")
  for (const folder of folders) {
    const { body } = await engine.ask(folder, "POST /project/git/init")
    expect(body).toMatchObject({ worktree: folder, vcs: "git" })
  }
  expect(await askEach("GET /project/current")).toMatchObject(folders.map((worktree) => ({ worktree, vcs: "git" })))
})

it("a directory that is gone becomes no repository, and the answer says why", async () => {
  await using engine = await openServer()
  const folder = engine.folder()
  await engine.ask(folder, "GET /project/current")
  rmSync(folder, { recursive: true })
  const { status, body } = await engine.ask(folder, "POST /project/git/init")
  expect([status, body]).toMatchObject([400, { _tag: "InvalidRequestError", field: "directory" }])
})
