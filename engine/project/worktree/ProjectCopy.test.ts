import { assert, it } from "@effect/vitest"
import { Effect, Layer, Logger } from "effect"
import { existsSync, mkdirSync, renameSync, rmSync } from "node:fs"
import { join } from "node:path"
import { engineServices } from "../../app/testing/engineServices.ts"
import { AbsolutePath } from "../../foundation/database/storedPath.ts"
import { ProjectID } from "../../foundation/identifier/ProjectID.ts"
import * as TestRepository from "../../git/testing/TestRepository.ts"
import * as InstanceStore from "../InstanceStore.ts"
import * as LocationServiceMap from "../LocationServiceMap.ts"
import * as ProjectDirectories from "../ProjectDirectories.ts"
import * as ProjectCopy from "./ProjectCopy.ts"

const services = Layer.provideMerge(
  engineServices([InstanceStore.node, ProjectDirectories.node, LocationServiceMap.node]),
  Logger.layer([]),
)
const strategy = ProjectCopy.StrategyID.make("git_worktree")

const opened = Effect.gen(function* () {
  const repository = yield* TestRepository.make({ "a.txt": "a" })
  const sourceDirectory = AbsolutePath.make(repository.root)
  const { project } = yield* InstanceStore.use.load({ directory: sourceDirectory })
  const projectID = ProjectID.make(project.id)
  const here = yield* Layer.build(LocationServiceMap.get({ directory: sourceDirectory }, ProjectCopy.node))
  const folder = AbsolutePath.make(join(sourceDirectory, "../copies"))
  const copies = yield* Effect.provideContext(ProjectCopy.Service, here)
  const make = (name: string) => copies.create({ projectID, sourceDirectory, directory: folder, strategy, name })
  return { ...repository, copies, projectID, sourceDirectory, folder, make }
})

it.live("a copy gets a free name, and goes only with a word when changes are lost", () =>
  Effect.gen(function* () {
    const { copies, projectID, folder, make } = yield* opened
    yield* make("docs-2")
    rmSync(join(folder, "docs-2"), { recursive: true })
    const [first, third] = yield* Effect.all([make("docs"), make("docs")], { concurrency: 2 })
    assert.sameDeepMembers<unknown>(
      [first, third],
      [{ directory: join(folder, "docs") }, { directory: join(folder, "docs-3") }],
    )
    const tree = TestRepository.at(first.directory)
    tree.write({ "b.txt": "b" })
    const instance = yield* InstanceStore.use.load(first)
    const refused = yield* Effect.flip(copies.remove({ projectID, ...first }))
    assert.deepInclude<object>(refused, { _tag: "Git.WorktreeError", forceRequired: true })
    assert.strictEqual(tree.read("b.txt"), "b")
    assert.strictEqual(yield* InstanceStore.use.load(first), instance)
    for (const [copy, force] of [
      [first, true],
      [third, false],
    ] as const) {
      const open = yield* InstanceStore.use.load(copy)
      yield* copies.remove({ projectID, ...copy, force })
      assert.isFalse(existsSync(copy.directory))
      assert.isUndefined(yield* ProjectDirectories.use.get({ projectID, ...copy }))
      assert.notStrictEqual(yield* InstanceStore.use.load(copy), open)
    }
  }).pipe(Effect.scoped, Effect.provide(services)),
)

it.live("only known sources are copied, and only copies are removed", () =>
  Effect.gen(function* () {
    const { copies, projectID, sourceDirectory, folder, path } = yield* opened
    const failureOf = <E extends { readonly _tag: string }>(work: Effect.Effect<unknown, E>) =>
      Effect.map(Effect.flip(work), ({ _tag }) => _tag.replace("ProjectCopy.", ""))
    const input = { projectID, sourceDirectory, directory: folder, strategy }
    const other = ProjectCopy.StrategyID.make("other")
    assert.strictEqual(yield* failureOf(copies.create({ ...input, strategy: other })), "StrategyUnavailableError")
    const unknown = { ...input, sourceDirectory: folder }
    assert.strictEqual(yield* failureOf(copies.create(unknown)), "DirectoryUnavailableError")
    mkdirSync(folder)
    assert.strictEqual(yield* failureOf(copies.create(unknown)), "SourceDirectoryNotFoundError")
    for (const name of ["../out", "..", "", "a/b"])
      assert.strictEqual(yield* failureOf(copies.create({ ...input, name })), "InvalidDirectoryError")
    const source = { projectID, directory: sourceDirectory, force: true }
    assert.strictEqual(yield* failureOf(copies.remove(source)), "InvalidDirectoryError")
    assert.isTrue(existsSync(path("a.txt")))
  }).pipe(Effect.scoped, Effect.provide(services)),
)

it.live("copies from elsewhere are found and lost ones forgotten, but never a source that is away", () =>
  Effect.gen(function* () {
    const { copies, projectID, git, root, folder } = yield* opened
    const made = join(folder, "made \n elsewhere ")
    git("worktree", "add", "--quiet", "--detach", made)
    yield* copies.refresh({ projectID })
    const found = yield* ProjectDirectories.use.get({ projectID, directory: made })
    assert.strictEqual(found?.strategy, strategy)
    assert.deepStrictEqual(yield* copies.refresh({ projectID }), { updated: [], removed: [] })
    rmSync(made, { recursive: true })
    renameSync(root, `${root} away`)
    assert.deepStrictEqual<unknown>(yield* copies.refresh({ projectID }), { updated: [], removed: [made] })
    assert.isTrue(yield* ProjectDirectories.use.contains({ projectID, directory: root }))
    renameSync(`${root} away`, root)
  }).pipe(Effect.scoped, Effect.provide(services)),
)
