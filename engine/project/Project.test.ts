import { assert, describe, layer } from "@effect/vitest"
import { Effect, Exit, Schema } from "effect"
import { cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { engineServices } from "../app/testing/engineServices.ts"
import * as Database from "../foundation/database/Database.ts"
import { AbsolutePath } from "../foundation/database/storedPath.ts"
import { PermissionTable, WorkspaceTable } from "../foundation/database/tables/project.ts"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import * as Event from "../foundation/event/Event.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import { GlobalBus, type GlobalEvent } from "../foundation/event/GlobalBus.ts"
import type { ProjectID } from "../foundation/identifier/ProjectID.ts"
import { InstanceRef } from "../foundation/instance/InstanceRef.ts"
import * as TestRepository from "../git/testing/TestRepository.ts"
import * as Session from "../session/Session.ts"
import * as Project from "./Project.ts"
import * as ProjectDirectories from "./ProjectDirectories.ts"

const { fromDirectory, get, update } = Project.use

const open = Effect.fnUntraced(function* (repository: TestRepository.TestRepository) {
  return (yield* fromDirectory(repository.root)).project
})

/** A copy with everything that lies in it, which git takes for another clone. */
const cloneOf = (repository: TestRepository.TestRepository, name: string, remote?: string) => {
  const clone = TestRepository.at(join(repository.root, "..", name))
  cpSync(repository.root, clone.root, { recursive: true })
  rmSync(clone.path(".git/tessaret"), { force: true })
  if (remote) clone.git("remote", "set-url", "origin", remote)
  return clone
}

const withRemote = Effect.fnUntraced(function* (remote: string) {
  const repository = yield* TestRepository.make({ "a.txt": "a" })
  repository.git("remote", "add", "origin", remote)
  return repository
})

const sessionIn = Effect.fnUntraced(function* (project: Project.Info, directory: string) {
  const instance = { directory, worktree: directory, project }
  const { id, time } = yield* Effect.provideService(Session.use.create({}), InstanceRef, instance)
  return Effect.map(Session.use.get(id), (session) => {
    assert.strictEqual(session.time.updated, time.updated)
    return session.projectID
  })
})

const allow = (id: ProjectID, resource: string) =>
  Database.Service.use(({ db }) =>
    db
      .insert(PermissionTable)
      .values({ id: `per_${Math.random()}`, project_id: id, action: "bash", resource, time_updated: Date.now() }),
  )

const allowed = Effect.fnUntraced(function* (id: ProjectID) {
  const { db } = yield* Database.Service
  const rows = yield* db.select().from(PermissionTable)
  return rows.filter((row) => row.project_id === id).map(({ resource }) => resource)
})

let number = 0
const newRemote = () => `example.com/team/app-${number++}`

layer(engineServices([Project.node, ProjectDirectories.node, Session.node, EventV2Bridge.node]))("projects", (it) => {
  describe("a directory belongs to", () => {
    it.effect("the shared project, when it lies in no repository", () =>
      Effect.gen(function* () {
        const folder = yield* TestRepository.temporaryFolder
        const { project, sandbox } = yield* fromDirectory(folder)
        assert.deepInclude(project, { id: "global", worktree: "/", sandboxes: [] })
        assert.strictEqual(sandbox, "/")
      }),
    )

    it.effect("the project of its repository, however the remote is written", () =>
      Effect.gen(function* () {
        const remote = newRemote()
        const one = yield* withRemote(`https://${remote}.git`)
        const other = cloneOf(one, "other", `git@${remote.replace("/", ":")}`)
        const first = yield* open(one)
        const { project, sandbox } = yield* fromDirectory(join(other.root))
        assert.deepInclude(project, { id: first.id, worktree: one.root, sandboxes: [other.root], vcs: "git" })
        assert.strictEqual(sandbox, other.root)
        const known = yield* ProjectDirectories.use.list(first.id)
        assert.deepStrictEqual(known.map(({ directory }) => directory).toSorted(), [other.root, one.root])
        rmSync(other.root, { recursive: true })
        assert.deepStrictEqual((yield* open(one)).sandboxes, [])
      }),
    )

    it.effect("the same project as its main working tree", () =>
      Effect.gen(function* () {
        const repository = yield* TestRepository.make({ "a.txt": "a" })
        const { id } = yield* open(repository)
        const linked = TestRepository.at(join(repository.root, "../linked"))
        repository.git("worktree", "add", "--quiet", linked.root)
        const { project, sandbox } = yield* fromDirectory(linked.root)
        assert.deepInclude(project, { id, worktree: repository.root, sandboxes: [linked.root] })
        assert.strictEqual(sandbox, linked.root)
      }),
    )

    it.effect("no project whose name leads out of the engine's folders", () =>
      Effect.gen(function* () {
        const repository = yield* TestRepository.make({ "a.txt": "a" })
        writeFileSync(repository.path(".git/tessaret"), "../../elsewhere\n")
        const { id } = yield* open(repository)
        assert.strictEqual(id, repository.git("rev-parse", "HEAD").trim())
        assert.strictEqual(readFileSync(repository.path(".git/tessaret"), "utf8"), id)
      }),
    )
  })

  describe("a repository that becomes another project", () => {
    it.effect("takes everything along", () =>
      Effect.gen(function* () {
        const repository = yield* TestRepository.make({ "a.txt": "a" })
        const old = yield* open(repository)
        yield* update({ projectID: old.id, name: "Mine", icon: { color: "red" } })
        const projectOfSession = yield* sessionIn(old, repository.path("sub"))
        yield* allow(old.id, "ls")
        const { db } = yield* Database.Service
        yield* db.insert(WorkspaceTable).values({ id: "wrk_all", type: "worktree", project_id: old.id })

        repository.git("remote", "add", "origin", `https://${newRemote()}`)
        const project = yield* open(repository)
        assert.notStrictEqual(project.id, old.id)
        assert.deepInclude(project, { name: "Mine", icon: { color: "red" }, worktree: repository.root })
        assert.deepStrictEqual([yield* projectOfSession, yield* allowed(project.id)], [project.id, ["ls"]])
        assert.deepStrictEqual(yield* db.select({ id: WorkspaceTable.project_id }).from(WorkspaceTable), [project])
        assert.isUndefined(yield* get(old.id))
      }),
    )

    it.effect("leaves alone what lies in another clone", () =>
      Effect.gen(function* () {
        const one = yield* withRemote(`https://${newRemote()}`)
        const other = cloneOf(one, "other")
        const inner = cloneOf(one, "other/inner")
        const old = yield* open(one)
        yield* Effect.forEach([other, inner], open)
        yield* update({ projectID: old.id, name: "Mine" })
        yield* allow(old.id, "ls")
        const sessions = yield* Effect.forEach([one, other, inner], ({ root }) => sessionIn(old, join(root, "sub")))

        one.git("remote", "set-url", "origin", `https://${newRemote()}`)
        inner.git("remote", "set-url", "origin", `https://${newRemote()}`)
        const project = yield* open(one)
        assert.deepInclude(project, { name: "Mine", worktree: one.root, sandboxes: [] })
        assert.deepStrictEqual(yield* Effect.all(sessions), [project.id, old.id, old.id])
        assert.deepStrictEqual(yield* Effect.forEach([project.id, old.id], allowed), [["ls"], ["ls"]])
        assert.deepInclude(yield* get(old.id), { name: "Mine", worktree: other.root, sandboxes: [inner.root] })

        const { id } = yield* open(inner)
        assert.deepStrictEqual(yield* Effect.all(sessions), [project.id, old.id, id])
      }),
    )

    it.effect("brings no permissions into a project that has its own", () =>
      Effect.gen(function* () {
        const strict = yield* withRemote(`https://${newRemote()}`)
        const { id } = yield* open(strict)
        const loose = yield* withRemote(`https://${newRemote()}`)
        yield* allow((yield* open(loose)).id, "*")
        loose.git("remote", "set-url", "origin", strict.git("remote", "get-url", "origin").trim())
        assert.strictEqual((yield* open(loose)).id, id)
        assert.deepStrictEqual(yield* allowed(id), [])
      }),
    )
  })

  it.effect("what is said of a project while it is opened isn't lost", () =>
    Effect.gen(function* () {
      const repository = yield* TestRepository.make({ "a.txt": "a" })
      const { id } = yield* open(repository)
      let isOpening = true
      let last = 0
      const rename = Effect.gen(function* () {
        while (isOpening) {
          yield* update({ projectID: id, name: String(++last) })
          yield* Effect.promise(() => new Promise(setImmediate))
        }
      })
      const opening = Effect.ensuring(
        open(repository),
        Effect.sync(() => (isOpening = false)),
      )
      const directories = Array.from({ length: 10 }, (_, place) => repository.path(`linked-${place}`))
      const add = Effect.forEach(directories, (directory) => Project.use.addSandbox(id, directory), {
        concurrency: 10,
      })
      yield* Effect.all([rename, opening, add], { concurrency: 3 })
      const project = yield* get(id)
      assert.strictEqual(project?.name, String(last))
      assert.deepStrictEqual(yield* Project.use.sandboxes(id), [])
      yield* Effect.sync(() => mkdirSync(directories[3]!))
      yield* Project.use.addSandbox(id, directories[3]!)
      assert.deepStrictEqual(yield* Project.use.sandboxes(id), [directories[3]])
      yield* Project.use.removeSandbox(id, directories[3]!)
      assert.deepStrictEqual(yield* Project.use.sandboxes(id), [])
    }),
  )
})
