/*
 * Real git repositories in temporary folders are opened through the project service, and the tests
 * check which project each directory ends up in. The usual path is to make a repository, open it,
 * change its remote or its files, open it again and compare identifiers, rows and sessions. The
 * service layer is built once for the whole block, so the tests share one database. That is why
 * they take fresh remotes and read permissions by project.
 */
import { assert, describe, layer } from "@effect/vitest"
import { Cause, Effect, Exit, Layer, Schema } from "effect"
import { cpSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { engineServices } from "../app/testing/engineServices.ts"
import * as Database from "../foundation/database/Database.ts"
import { AbsolutePath } from "../foundation/database/storedPath.ts"
import { PermissionTable, WorkspaceTable } from "../foundation/database/tables/project.ts"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import * as Event from "../foundation/event/Event.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import { GlobalBus, type GlobalEvent } from "../foundation/event/GlobalBus.ts"
import { ProjectID } from "../foundation/identifier/ProjectID.ts"
import { InstanceRef } from "../foundation/instance/InstanceRef.ts"
import { disposeInstance } from "../foundation/instance/instanceRegistry.ts"
import * as TestRepository from "../git/testing/TestRepository.ts"
import * as PermissionSaved from "../permission/next/PermissionSaved.ts"
import * as Session from "../session/Session.ts"
import * as Project from "./Project.ts"
import * as ProjectDirectories from "./ProjectDirectories.ts"
import * as Snapshot from "./snapshot/Snapshot.ts"

const { fromDirectory, get, update } = Project.use

/**
 * Tests call this again after changing something on disk or in git, since it is the opening that
 * makes the service notice.
 */
const open = Effect.fnUntraced(function* (repository: TestRepository.TestRepository) {
  return (yield* fromDirectory(repository.root)).project
})

/** A copy with everything that lies in it, which git takes for another clone. */
const cloneOf = (repository: TestRepository.TestRepository, name: string, remote?: string) => {
  // The copy lies beside the repository, so the name "other/inner" puts it inside the clone
  // "other".
  const clone = TestRepository.at(join(repository.root, "..", name))
  cpSync(repository.root, clone.root, { recursive: true })
  // This file holds the identifier noted at an earlier opening. The copy must not inherit it, or
  // it would start out with the other clone's note. With force, a repository that was never opened
  // and has no note is fine too.
  rmSync(clone.path(".git/tessaret"), { force: true })
  // git can only set the address of a remote that exists, so pass one only for a repository that
  // already has an origin.
  if (remote) clone.git("remote", "set-url", "origin", remote)
  return clone
}

/**
 * The remote is there before the first opening, so the project has its identifier from it at once
 * and needn't move later.
 */
const withRemote = Effect.fnUntraced(function* (remote: string) {
  const repository = yield* TestRepository.make({ "a.txt": "a" })
  repository.git("remote", "add", "origin", remote)
  return repository
})

/**
 * The session takes its place from the instance provided here. The directory needn't exist: the
 * "sub" paths that tests pass are never created.
 */
const sessionIn = (project: Project.Info, directory: string) =>
  Effect.provideService(Session.use.create({}), InstanceRef, { directory, worktree: directory, project })

/** Where a session is now. Its list is in order of activity, and a move isn't any. */
const projectOf = Effect.fnUntraced(function* ({ id, time }: Session.Info) {
  const session = yield* Session.use.get(id)
  // Every test that asks where a session is also checks by this that the move left its time alone.
  assert.strictEqual(session.time.updated, time.updated)
  return session.projectID
})

/**
 * Writes the row straight into the table, without going through the permission service.
 */
const allow = (id: ProjectID, resource: string) =>
  Database.Service.use(({ db }) =>
    db
      .insert(PermissionTable)
      .values({ id: PermissionSaved.ID.create(), project_id: id, action: "bash", resource, time_updated: Date.now() }),
  )

/**
 * Other tests leave their rows in the same table, so only those of the given project count.
 */
const allowed = Effect.fnUntraced(function* (id: ProjectID) {
  const { db } = yield* Database.Service
  const rows = yield* db.select().from(PermissionTable)
  return rows.filter((row) => row.project_id === id).map(({ resource }) => resource)
})

/**
 * Counts up across the whole file. Two tests with the same remote would share a project in the
 * common database. The address has no scheme and no ".git", so that each test can write it in its
 * own form.
 */
let number = 0
const newRemote = () => `example.com/team/app-${number++}`

/**
 * The real flags with one changed: icon discovery is on, so opening a repository also starts the
 * search that the icon test waits for.
 */
const flags = Layer.effect(
  RuntimeFlags.Service,
  Effect.map(Effect.provide(RuntimeFlags.Service, RuntimeFlags.layer), (all) => ({
    ...all,
    experimentalIconDiscovery: true,
  })),
)
const services = engineServices(
  [Project.node, ProjectDirectories.node, Session.node, Snapshot.node, EventV2Bridge.node],
  [[RuntimeFlags.node, flags]],
)

layer(services)("projects", (it) => {
  describe("a directory belongs to", () => {
    it.effect("the shared project, when it lies in no repository", () =>
      Effect.gen(function* () {
        const folder = yield* TestRepository.temporaryFolder
        const { project, sandbox } = yield* fromDirectory(folder)
        assert.deepInclude<object>(project, { id: "global", worktree: "/", sandboxes: [] })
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
        // The working tree opened first stays the project's own, and the second becomes a sandbox,
        // though it is the one just opened.
        assert.deepInclude<object>(project, { id: first.id, worktree: one.root, sandboxes: [other.root], vcs: "git" })
        assert.strictEqual(sandbox, other.root)
        const known = yield* ProjectDirectories.use.list(first.id)
        // Only the result is sorted. The expected order relies on "other" coming before the folder
        // name of the first repository.
        assert.deepStrictEqual(known.map(({ directory }) => directory).toSorted(), [other.root, one.root])
        // The row still lists the deleted clone. Opening the project from its remaining directory
        // has to drop it.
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
        assert.deepInclude<object>(project, { id, worktree: repository.root, sandboxes: [linked.root] })
        assert.strictEqual(sandbox, linked.root)
      }),
    )

    it.effect("its own project, whatever the repository brings along", () =>
      Effect.gen(function* () {
        const repository = yield* TestRepository.make({ "a.txt": "a", "mine.txt": "My notes" })
        const note = repository.path(".git/tessaret")
        // There is no remote, so the identifier expected is the hash of the commit.
        const commit = repository.git("rev-parse", "HEAD").trim()
        // A note that is no identifier must be neither believed nor kept: the opening replaces it
        // with the hash.
        writeFileSync(note, "../../elsewhere\n")
        assert.strictEqual((yield* open(repository)).id, commit)
        assert.strictEqual(readFileSync(note, "utf8"), commit)
        // Reading /dev/zero never comes to an end, so following the first link would hang the
        // opening. The second leads to a file of the user's, which must not be overwritten with an
        // identifier; its text is checked after the loop.
        for (const target of ["/dev/zero", repository.path("mine.txt")]) {
          rmSync(note)
          symlinkSync(target, note)
          assert.strictEqual((yield* open(repository)).id, commit)
        }
        assert.strictEqual(repository.read("mine.txt"), "My notes")
      }),
    )
  })

  describe("a repository that becomes another project", () => {
    it.effect("takes everything along", () =>
      Effect.gen(function* () {
        const repository = yield* TestRepository.make({ "a.txt": "a" })
        const old = yield* open(repository)
        yield* update({ projectID: old.id, name: "Mine", icon: { color: "red" } })
        const session = yield* sessionIn(old, repository.path("sub"))
        const inProject = (project: Project.Info) =>
          Effect.provideService(InstanceRef, { directory: repository.root, worktree: repository.root, project })
        // Snapshot and patch are both taken under the old project, the first before the file
        // changes. Reverting under the new project at the end shows that the stored snapshots came
        // along.
        const snapshot = yield* inProject(old)(Snapshot.use.track())
        repository.write({ "a.txt": "changed" })
        const patch = yield* inProject(old)(Snapshot.use.patch(snapshot!))
        yield* allow(old.id, "ls")
        const { db } = yield* Database.Service
        yield* db.insert(WorkspaceTable).values({ id: "wrk_all", type: "worktree", project_id: old.id })

        // Until now the identifier came from the commit. With a remote the next opening finds
        // another one, and the move begins.
        repository.git("remote", "add", "origin", `https://${newRemote()}`)
        const project = yield* open(repository)
        assert.notStrictEqual(project.id, old.id)
        assert.deepInclude<object>(project, { name: "Mine", icon: { color: "red" }, worktree: repository.root })
        assert.deepStrictEqual([yield* projectOf(session), yield* allowed(project.id)], [project.id, ["ls"]])
        // Takes the first row without a filter, which works because no other test here adds a
        // workspace.
        const [workspace] = yield* db.select().from(WorkspaceTable)
        assert.strictEqual(workspace?.project_id, project.id)
        // No other clone holds on to the old project, so nothing of it may remain.
        assert.isUndefined(yield* get(old.id))
        // Drops what is kept for this directory from the time of the old project, so that the
        // revert starts with the new one.
        yield* Effect.promise(() => disposeInstance(repository.root))
        yield* inProject(project)(Snapshot.use.revert([patch]))
        assert.strictEqual(repository.read("a.txt"), "a")
      }),
    )

    it.effect("leaves alone what lies in another clone", () =>
      Effect.gen(function* () {
        const one = yield* withRemote(`https://${newRemote()}`)
        const other = cloneOf(one, "other")
        // This clone lies inside the other, so its session's directory is below both roots. It
        // must go with the nearer one.
        const inner = cloneOf(one, "other/inner")
        const old = yield* open(one)
        // The first repository is already open, so these two join its project as sandboxes.
        yield* Effect.forEach([other, inner], open)
        yield* update({ projectID: old.id, name: "Mine" })
        yield* allow(old.id, "ls")
        const sessions = yield* Effect.forEach([one, other, inner], ({ root }) => sessionIn(old, join(root, "sub")))

        one.git("remote", "set-url", "origin", `https://${newRemote()}`)
        // The inner clone has a new remote too, but it isn't opened yet. Its session therefore
        // stays with the old project until it is.
        inner.git("remote", "set-url", "origin", `https://${newRemote()}`)
        const project = yield* open(one)
        assert.deepInclude<object>(project, { name: "Mine", worktree: one.root, sandboxes: [] })
        assert.deepStrictEqual(yield* Effect.forEach(sessions, projectOf), [project.id, old.id, old.id])
        // Permissions are copied, not moved: the clones left behind keep theirs.
        assert.deepStrictEqual(yield* Effect.forEach([project.id, old.id], allowed), [["ls"], ["ls"]])
        // The old project lives on without its first working tree. The next clone takes that
        // place, and only the inner one remains a sandbox.
        assert.deepInclude<object>((yield* get(old.id)) ?? {}, {
          name: "Mine",
          worktree: other.root,
          sandboxes: [inner.root],
        })

        const { id } = yield* open(inner)
        assert.deepStrictEqual(yield* Effect.forEach(sessions, projectOf), [project.id, old.id, id])
      }),
    )

    it.effect("brings no permissions into a project that has its own", () =>
      Effect.gen(function* () {
        const strict = yield* withRemote(`https://${newRemote()}`)
        const { id } = yield* open(strict)
        const loose = yield* withRemote(`https://${newRemote()}`)
        // This project allows everything, while the one it is about to join has saved nothing.
        // Having nothing saved counts as its own choice, so the "*" must not arrive there.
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
        // The loop finishes each update before it looks at the flag again, so the name stored last
        // must be the current value of the counter. An opening that wrote back the row it had read
        // earlier would leave a smaller number.
        while (isOpening) {
          yield* update({ projectID: id, name: String(++last) })
          // Gives the event loop a turn, so that the opening gets ahead between two renames.
          yield* Effect.promise(() => new Promise(setImmediate))
        }
      })
      const opening = Effect.ensuring(
        open(repository),
        Effect.sync(() => (isOpening = false)),
      )
      // Both must run at the same time. One after the other, the renaming would never end, since
      // only the opening stops it.
      yield* Effect.all([rename, opening], { concurrency: 2 })
      assert.strictEqual((yield* get(id))?.name, String(last))
    }),
  )

  it.effect("sandboxes are noted side by side, and told while they exist", () =>
    Effect.gen(function* () {
      const repository = yield* TestRepository.make({ "a.txt": "a" })
      const { id } = yield* open(repository)
      const folders = ["a", "b", "c", "d"].map(repository.path)
      for (const folder of folders) mkdirSync(folder)
      // Four changes of the same list at once: if each didn't read and write in one transaction,
      // some would overwrite the others.
      yield* Effect.forEach(folders, (folder) => Project.use.addSandbox(id, folder), { concurrency: 4 })
      yield* Project.use.removeSandbox(id, folders[0]!)
      // The first folder still exists but was taken off the list; the second is on the list but no
      // longer exists. So "c" and "d" remain.
      rmSync(folders[1]!, { recursive: true })
      assert.deepStrictEqual<unknown>(yield* Project.use.sandboxes(id), folders.slice(2))
      // An unknown project is a defect here and not a typed failure, so the error has to be taken
      // out of the cause.
      const exit = yield* Effect.exit(Project.use.addSandbox(ProjectID.make("nobody"), "/a"))
      assert.match(String(Exit.isFailure(exit) && Cause.squash(exit.cause)), /Project not found: nobody/)
    }),
  )

  it.effect("a project gets the icon nearest to its root, unless it has one", () =>
    Effect.gen(function* () {
      // The file at the root wins over the one in "web", and the hidden folder doesn't count. Its
      // content "png" is "cG5n" in base64.
      const icons = { "web/favicon.svg": "<svg/>", "favicon.png": "png", ".hidden/favicon.ico": "ico" }
      const repository = yield* TestRepository.make(icons)
      // Opening doesn't wait for the search, so the test listens for the result, and does so
      // before it opens. The announcement of the opening itself has no icon yet and is passed
      // over.
      const found = new Promise<unknown>((resolve) => {
        const listen = ({ project, payload }: GlobalEvent) => {
          const { icon } = payload.properties as Project.Info
          if (payload.type !== "project.updated" || !icon) return
          GlobalBus.off("event", listen)
          resolve([project, icon.url])
        }
        GlobalBus.on("event", listen)
      })
      const project = yield* open(repository)
      assert.deepStrictEqual(yield* Effect.promise(() => found), [project.id, "data:image/png;base64,cG5n"])
      const chosen = yield* update({ projectID: project.id, icon: { override: "mine" } })
      // The project now has an override, so this must change nothing. The address found before
      // stays beside it.
      yield* Project.use.discover(chosen)
      assert.deepStrictEqual((yield* get(project.id))?.icon, { url: "data:image/png;base64,cG5n", override: "mine" })
    }),
  )

  it.effect("a project is initialized by that command in its own directory", () =>
    Effect.gen(function* () {
      // The service compares only the type's name and reads the event's data, so a definition made
      // here reaches it as well.
      const Executed = Event.define({ type: "command.executed", schema: { name: Schema.String } })
      const repository = yield* TestRepository.make({ "a.txt": "a" })
      const project = yield* open(repository)
      const execute = (name: string, directory: string) =>
        EventV2Bridge.use.publish(Executed, { name }, { location: { directory: AbsolutePath.make(directory) } })
      const initialized = Effect.map(get(project.id), (known) => known?.time.initialized !== undefined)
      const instance = { directory: repository.root, worktree: repository.root, project }
      yield* Effect.provideService(Project.use.init(), InstanceRef, instance)
      // Two near misses: the right command in a subdirectory, then another command in the right
      // directory.
      yield* execute("init", repository.path("sub"))
      yield* execute("review", repository.root)
      assert.isFalse(yield* initialized)
      yield* execute("init", repository.root)
      assert.isTrue(yield* initialized)
      // Ends the state of the instance, and with it the listener that init began.
      yield* Effect.promise(() => disposeInstance(repository.root))
    }),
  )

  it.effect("a folder becomes a repository, with the sessions that were held in it", () =>
    Effect.gen(function* () {
      const { root, write, git } = TestRepository.at(yield* TestRepository.temporaryFolder)
      const { project } = yield* fromDirectory(root)
      const sessions = yield* Effect.forEach([root, join(root, "sub")], (directory) => sessionIn(project, directory))
      const initialized = yield* Project.use.initGit({ directory: root, project })
      // Without a commit or a remote the new repository has nothing to get an identifier from. It
      // stays in the shared project, but with git and its own root.
      assert.deepInclude<object>(initialized, { id: "global", vcs: "git", worktree: root })
      // The very same object comes back and "/nowhere" is never touched, because the project
      // already has git.
      assert.strictEqual(yield* Project.use.initGit({ directory: "/nowhere", project: initialized }), initialized)
      write({ "a.txt": "a" })
      git("remote", "add", "origin", `https://${newRemote()}`)
      const { id } = (yield* fromDirectory(root)).project
      // Only the session held in the root itself moves. The one in the subdirectory stays in the
      // shared project.
      assert.deepStrictEqual(yield* Effect.forEach(sessions, projectOf), [id, "global"])

      // Passes the project as it was before git, since the initialized one would be returned at
      // once. A file can't become a repository, so git fails.
      const exit = yield* Effect.exit(Project.use.initGit({ directory: join(root, "a.txt"), project }))
      assert.match(String(Exit.isFailure(exit) && Cause.squash(exit.cause)), /Failed to initialize git repository/)
    }),
  )
})
