/*
 * Drives the worktree route of a running server, first from a plain folder and then from a git
 * repository. The steps build on each other: the directory that the POST answers with is what the
 * list must show, what the DELETE is given, and what must be gone from the disk at the end.
 */
import { existsSync } from "node:fs"
import { expect, it } from "vitest"
import { at } from "../../../git/testing/TestRepository.ts"
import { openServer } from "../../testing/openServer.ts"

it("clients make, list and remove further working trees, and learn why they can't", async () => {
  await using engine = await openServer()
  const folder = engine.folder({ "a.txt": "a" })
  const route = "/experimental/worktree"
  const plain = await engine.ask(folder, `POST ${route}`)
  expect([plain.status, plain.body]).toEqual([
    400,
    { name: "WorktreeNotGitError", data: { message: "Worktrees are only supported for git projects" } },
  ])

  const repository = at(engine.folder({ "a.txt": "a" }))
  repository.git("init", "--quiet", "--initial-branch=main")
  repository.commit({})
  const { status, body: made } = await engine.ask(repository.root, `POST ${route}`)
  expect([status, made.branch]).toEqual([200, `tessaret/${made.name}`])
  expect((await engine.ask(repository.root, `GET ${route}`)).body).toEqual([made.directory])
  const { directory } = made
  // The repository's own root is not one of the further working trees, so a reset of it must be
  // refused with a reason.
  const main = await engine.ask(repository.root, `POST ${route}/reset`, { directory: repository.root })
  expect([main.status, main.body.data.message]).toEqual([400, "Cannot reset the primary workspace"])
  expect((await engine.ask(repository.root, `DELETE ${route}`, { directory })).body).toBe(true)
  expect((await engine.ask(repository.root, `GET ${route}`)).body).toEqual([])
  expect(existsSync(directory)).toBe(false)
})
