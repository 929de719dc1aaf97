/*
 * Runs the worktree service against real git repositories in temporary folders and checks above
 * all that nothing of the user's is lost. Most tests start with `opened`, which builds a
 * repository with a past, listens on the global bus and gives two helpers: `inside` runs work as
 * an instance of that repository, and `made` creates a tree and waits until it is ready. The wait
 * matters, because `create` answers before the files are checked out. Listeners and other
 * resources are released with the scope of the test, while changes to the environment last until
 * the whole file is done.
 */
import { assert, it } from "@effect/vitest"
import { Effect, Layer, Logger } from "effect"
import { existsSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { afterAll, beforeAll, vi } from "vitest"
import { engineServices } from "../../app/testing/engineServices.ts"
import * as Global from "../../foundation/environment/Global.ts"
import { GlobalBus, type GlobalEvent } from "../../foundation/event/GlobalBus.ts"
import { ProjectID } from "../../foundation/identifier/ProjectID.ts"
import * as TestRepository from "../../git/testing/TestRepository.ts"
import * as InstanceStore from "../InstanceStore.ts"
import * as Project from "../Project.ts"
import * as Worktree from "./Worktree.ts"

const { create, list, remove, reset } = Worktree.use

/** For what goes on in the background. */
const soon = <A>(check: () => A) => Effect.promise(() => vi.waitFor(check, 10_000))

/** Each test starts git some hundred times. */
vi.setConfig({ testTimeout: 120_000 })

/** Submodules of a test lie on this machine, which git refuses by itself. */
beforeAll(() => vi.stubEnv("GIT_ALLOW_PROTOCOL", "file"))
// Also takes back the password that the test of the start commands sets.
afterAll(() => vi.unstubAllEnvs())

/**
 * Gathers what is sent on the bus, which the whole process shares. The listener has to be taken
 * off with the scope, or it would go on hearing the trees of later tests.
 */
const events = Effect.acquireRelease(
  Effect.sync(() => {
    const heard: Array<GlobalEvent> = []
    const hear = (event: GlobalEvent) => void heard.push(event)
    GlobalBus.on("event", hear)
    return { heard, stop: () => GlobalBus.off("event", hear) }
  }),
  ({ stop }) => Effect.sync(stop),
)

/** A repository as people have them: a submodule, a branch and a tree of the user's own, ignored and changed files. */
const repositoryWithPast = Effect.gen(function* () {
  const library = yield* TestRepository.make({ "lib.txt": "library" })
  const repository = yield* TestRepository.make({ "a.txt": "1", ".gitignore": ".env\n" })
  const { root, git, write } = repository
  git("-c", "protocol.file.allow=always", "submodule", "--quiet", "add", library.root, "vendor")
  repository.commit({ "a.txt": "2" })
  const own = TestRepository.at(join(root, "../own"))
  git("worktree", "add", "--quiet", "-b", "feature", own.root)
  own.commit({ "feature.txt": "only here" })
  own.write({ "draft.txt": "not committed", ".env": "KEY=1" })
  // The committed text of a.txt is "2" and the one on disk is now "changed", so a new tree shows
  // by its content whether it came from the commit or from the user's folder.
  write({ "a.txt": "changed", ".env": "SECRET=1", "new.txt": "new" })
  /** All that belongs to the user, in both trees and in what git keeps of them. */
  const users = () => ({
    main: repository.files(),
    own: own.files(),
    status: [repository, own].map((tree) => tree.git("status", "--porcelain=v1", "--branch", "--ignored")),
    branches: git("for-each-ref", "--format=%(refname) %(objectname)", "refs/heads/main", "refs/heads/feature"),
  })
  return { ...repository, own, users }
})

/**
 * The listener is in place before a tree can be made, so a ready event can't be missed however
 * early it comes.
 */
const opened = Effect.fnUntraced(function* () {
  const repository = yield* repositoryWithPast
  const { heard } = yield* events
  const { provide } = yield* InstanceStore.Service
  const inside = <A, E, R>(work: Effect.Effect<A, E, R>) => provide({ directory: repository.root }, work)
  const ready = ({ directory }: Worktree.Info) =>
    soon(() => {
      // Takes the first worktree event of this directory. If that is a failure it stays the first
      // one, so the check keeps failing and the test ends when the ten seconds are over.
      const found = heard.find((event) => event.directory === directory && event.payload.type.startsWith("worktree."))
      assert.strictEqual(found?.payload.type, "worktree.ready")
    })
  const made = Effect.fnUntraced(function* (input?: Worktree.CreateInput) {
    const info = yield* inside(create(input))
    yield* ready(info)
    return { ...info, tree: TestRepository.at(info.directory) }
  })
  return { ...repository, inside, made }
})

/**
 * The empty list of loggers keeps the engine's log out of the test output.
 */
const services = Layer.provideMerge(
  engineServices([InstanceStore.node, Project.node, Worktree.node, Global.node]),
  Logger.layer([]),
)

it.live("a further tree comes and goes, and nothing of the user's changes", () =>
  Effect.gen(function* () {
    const { inside, made, users, git, root } = yield* opened()
    const before = users()
    const { name, branch, directory, tree } = yield* made({ name: " My Feature! " })
    assert.deepStrictEqual([name, branch], ["my-feature", "tessaret/my-feature"])
    assert.strictEqual(tree.read("a.txt"), "2")
    assert.deepStrictEqual(users(), before)
    // "my feature" gives the same slug as " My Feature! ", so the plain name is taken and a random
    // slug of two words is added.
    const second = yield* made({ name: "my feature" })
    assert.match(second.name, /^my-feature-\w+-\w+$/)
    // Both ask for the same name at the same time. Checking for a free name isn't enough here: one
    // of them has to win the claim on the folder and the other has to move on.
    const together = yield* Effect.all([made({ name: "both" }), made({ name: "both" })], { concurrency: 2 })
    assert.lengthOf(new Set(together.map((each) => each.branch)), 2)

    const { project } = yield* InstanceStore.use.load({ directory: root })
    assert.includeMembers([...(yield* Project.use.sandboxes(project.id))], [directory, second.directory])
    assert.includeMembers(
      (yield* inside(list())).map((info) => info.name),
      ["own", "my-feature", second.name],
    )

    tree.write({ "a.txt": "changed", "new/file.txt": "new", ".env": "A=1" })
    assert.isTrue(yield* inside(reset({ directory })))
    // The files are spread over themselves, so the comparison rests on the two named entries:
    // a.txt is back at "2", and the file of the submodule is there.
    assert.deepStrictEqual(tree.files(), { ...tree.files(), "a.txt": "2", "vendor/lib.txt": "library" })
    assert.isFalse(existsSync(tree.path(".env")))
    assert.isTrue(yield* inside(remove({ directory })))
    assert.isFalse(existsSync(directory))
    // The line break makes this match the whole name. The second tree's branch also begins with
    // "tessaret/my-feature" and is still there.
    assert.notInclude(git("branch"), "tessaret/my-feature\n")
    assert.notInclude(yield* Project.use.sandboxes(project.id), directory)
    assert.deepStrictEqual(users(), before)
  }).pipe(Effect.scoped, Effect.provide(services)),
)

it.live("no other folder is deleted or wiped, whoever names it", () =>
  Effect.gen(function* () {
    const { inside, made, users, root, own } = yield* opened()
    const { directory, tree } = yield* made()
    const { data } = yield* Global.Service
    // Lies among the engine's own data, but in the folder of another project, so being under the
    // data folder must not be enough to count as a tree of this one.
    const foreign = join(data, "worktree/other/tree")
    mkdirSync(foreign, { recursive: true })
    writeFileSync(join(foreign, "work.txt"), "work")
    const elsewhere = TestRepository.at(join(root, "../documents"))
    elsewhere.write({ "letter.txt": "letter" })
    // The link itself lies beside the engine's trees, but it leads to the user's documents.
    const link = join(directory, "../link")
    symlinkSync(elsewhere.root, link)
    const before = users()

    const { provide } = yield* InstanceStore.Service
    // The same requests are made from within a linked tree, where the current directory is not the
    // main one.
    const fromLinkedTree = <A, E, R>(work: Effect.Effect<A, E, R>) => provide({ directory }, work)
    for (const place of [inside, fromLinkedTree])
      for (const target of [root, own.root, join(own.root, "../own/.")]) {
        assert.strictEqual((yield* Effect.flip(place(remove({ directory: target }))))._tag, "WorktreeRemoveFailedError")
        assert.strictEqual((yield* Effect.flip(place(reset({ directory: target }))))._tag, "WorktreeResetFailedError")
      }
    for (const target of [elsewhere.root, link, foreign, data, join(directory, ".."), "/", join(directory, "a.txt")]) {
      assert.strictEqual((yield* Effect.flip(inside(remove({ directory: target }))))._tag, "WorktreeRemoveFailedError")
      // Git lists no tree at these places, so `reset` stops there and doesn't get as far as asking
      // whose it is.
      assert.strictEqual((yield* Effect.flip(inside(reset({ directory: target })))).message, "Worktree not found")
    }
    // Where there is nothing at all, removal succeeds, as there is nothing left to refuse or
    // delete.
    assert.isTrue(yield* inside(remove({ directory: join(root, "../gone") })))
    assert.deepStrictEqual(users(), before)
    assert.strictEqual(elsewhere.read("letter.txt"), "letter")
    assert.isTrue(existsSync(join(foreign, "work.txt")))
    assert.strictEqual(tree.read("a.txt"), "2")
  }).pipe(Effect.scoped, Effect.provide(services)),
)

it.live("commits that are nowhere else outlive their tree", () =>
  Effect.gen(function* () {
    const { inside, made, git } = yield* opened()
    const onBranch = yield* made({ name: "one" })
    onBranch.tree.commit({ "work.txt": "work" })
    const detached = yield* made({ name: "two" })
    // From here on the commits of this tree are on no branch, so removing the tree would leave
    // them without a name.
    detached.tree.git("checkout", "--quiet", "--detach")
    detached.tree.commit({ "work.txt": "other work" })
    const commits = [onBranch, detached].map(({ tree }) => tree.git("rev-parse", "HEAD").trim())
    const users = yield* made({ name: "three" })
    users.tree.git("checkout", "--quiet", "-b", "fix")
    users.tree.commit({ "fix.txt": "fix" })
    const fix = git("rev-parse", "fix")
    // The third tree is on the user's branch "fix", and its reset must not move that branch. The
    // detached tree isn't reset, so its commit has to be saved by the removal alone.
    for (const info of [users, onBranch]) yield* inside(reset(info))
    onBranch.tree.commit({ "work.txt": "later work" })
    // This tree now has one commit from before its reset and one from after it, and both must
    // survive.
    commits.push(onBranch.tree.git("rev-parse", "HEAD").trim())
    for (const info of [onBranch, detached, users]) yield* inside(remove(info))
    assert.strictEqual(git("rev-parse", "fix"), fix)
    // Some branch of the engine's must still reach each commit, whichever name it has.
    for (const commit of commits) assert.include(git("branch", "--contains", commit), "tessaret/")
  }).pipe(Effect.scoped, Effect.provide(services)),
)

it.live("a tree that has lost its link to the repository, or its folder, can still be removed", () =>
  Effect.gen(function* () {
    const { inside, made, git } = yield* opened()
    const [broken, gone] = [yield* made({ name: "broken" }), yield* made({ name: "gone" })]
    // In a linked tree, .git is a small file that points to the repository. Without it git no
    // longer knows the folder as a tree.
    rmSync(broken.tree.path(".git"))
    rmSync(gone.directory, { recursive: true })
    for (const info of [broken, gone]) yield* inside(remove(info))
    assert.isFalse(existsSync(broken.directory))
    assert.notMatch(git("worktree", "list"), /broken|gone/)
    // Neither tree had commits of its own, so the branches have to go as well.
    assert.notInclude(git("branch"), "tessaret/")
  }).pipe(Effect.scoped, Effect.provide(services)),
)

it.live("a tree without its link is refused, and not taken for the repository around it", () =>
  Effect.gen(function* () {
    const { inside, made } = yield* opened()
    const { tree, directory } = yield* made()
    // Some keep their whole home folder in git, and the engine's data lie in it.
    const home = TestRepository.at((yield* Global.Service).data)
    home.write({ "notes.txt": "old" })
    home.git("init", "--quiet", "--initial-branch=main")
    home.git("add", "notes.txt")
    home.git("commit", "--quiet", "--message", "Notes")
    home.write({ "notes.txt": "new" })
    // Git started in this folder now searches upwards and finds the repository of the home folder.
    // A hard reset there would turn notes.txt from "new" back to "old".
    rmSync(tree.path(".git"))
    assert.strictEqual((yield* Effect.flip(inside(reset({ directory }))))._tag, "WorktreeResetFailedError")
    assert.strictEqual(home.read("notes.txt"), "new")
    assert.strictEqual(tree.read("a.txt"), "2")
  }).pipe(Effect.scoped, Effect.provide(services)),
)

it.live("start commands run in the new tree without the engine's keys, and end with it", () =>
  Effect.gen(function* () {
    vi.stubEnv("TESSARET_SERVER_PASSWORD", "engines-own")
    const { inside, made, root } = yield* opened()
    const { project } = yield* InstanceStore.use.load({ directory: root })
    yield* Project.use.update({ projectID: ProjectID.make(project.id), commands: { start: "env > env.txt" } })
    // `exec` replaces the shell by `sleep`, which keeps its process ID. The number in pid.txt is
    // therefore that of the process that has to end.
    const { tree, directory } = yield* made({ startCommand: "echo $$ > pid.txt; exec sleep 60" })
    // The pattern wants the line break too, so a file that is missing or half written counts as
    // not ready and is read again.
    const pid = yield* soon(() => Number(/^\d+\n/.exec(tree.read("pid.txt"))![0]))
    assert.notInclude(tree.read("env.txt"), "engines-own")
    yield* inside(remove({ directory }))
    // Signal 0 sends nothing and just asks whether the process exists. The call throws when it
    // doesn't.
    assert.throws(() => process.kill(pid, 0))
    assert.isFalse(existsSync(directory))
  }).pipe(Effect.scoped, Effect.provide(services)),
)

it.live("a folder without versions has no further trees", () =>
  Effect.gen(function* () {
    const directory = yield* TestRepository.temporaryFolder
    const { provide } = yield* InstanceStore.Service
    const inside = <A, E, R>(work: Effect.Effect<A, E, R>) => provide({ directory }, work)
    assert.deepStrictEqual(yield* inside(list()), [])
    // These are effects that haven't run. Each starts when `inside` gives it the folder as its
    // instance.
    for (const work of [create(), remove({ directory }), reset({ directory })]) {
      const failure = yield* Effect.flip(inside<unknown, Error, Worktree.Service>(work))
      assert.strictEqual(failure.name, "WorktreeNotGitError")
    }
  }).pipe(Effect.scoped, Effect.provide(services)),
)
