/** Folders to work in during a test, each open as the directory of an instance. Both go with the test's scope. */
import { Effect, Layer, Option } from "effect"
import { mkdirSync } from "node:fs"
import { join } from "node:path"
import * as Database from "../../foundation/database/Database.ts"
import { AbsolutePath } from "../../foundation/database/storedPath.ts"
import { ProjectTable } from "../../foundation/database/tables/project.ts"
import * as Location from "../../foundation/event/Location.ts"
import { ProjectID } from "../../foundation/identifier/ProjectID.ts"
import { type InstanceContext, InstanceRef } from "../../foundation/instance/InstanceRef.ts"
import { disposeInstance } from "../../foundation/instance/instanceRegistry.ts"
import * as TestRepository from "../../git/testing/TestRepository.ts"

type Contents = Parameters<TestRepository.TestRepository["write"]>[0]

const locationOf = ({ directory, worktree, project }: InstanceContext): Location.Interface => ({
  directory: AbsolutePath.make(directory),
  project: { id: ProjectID.make(project.id), directory: AbsolutePath.make(worktree) },
  ...(project.vcs && { vcs: { type: project.vcs } }),
})

/** Sessions and much else need the project's row. */
const addProject = Effect.fnUntraced(function* ({ id, worktree, vcs }: InstanceContext["project"]) {
  const database = yield* Effect.serviceOption(Database.Service)
  if (Option.isNone(database)) return
  const project = { id, worktree: AbsolutePath.make(worktree), vcs, sandboxes: [] }
  yield* database.value.db.insert(ProjectTable).values(project).onConflictDoNothing()
}, Effect.orDie)

/**
 * `inside` runs an effect in the instance, `location` is for services that are built for one; `root`, `path`, `write`,
 * `read` and `git` reach the files.
 */
const opened = Effect.fnUntraced(function* (folder: TestRepository.TestRepository, instance: InstanceContext) {
  yield* addProject(instance.project)
  yield* Effect.addFinalizer(() => Effect.promise(() => disposeInstance(instance.directory)))
  return {
    ...folder,
    instance,
    inside: Effect.provideService(InstanceRef, instance),
    location: [Location.node, Layer.succeed(Location.Service, locationOf(instance))] as const,
  }
})

/** A folder that lies in no repository. */
export const openFolder = (contents: Contents = {}) =>
  Effect.gen(function* () {
    const folder = TestRepository.at(join(yield* TestRepository.temporaryFolder, "folder"))
    mkdirSync(folder.root)
    folder.write(contents)
    return yield* opened(folder, {
      directory: folder.root,
      worktree: "/",
      project: { id: "global", worktree: "/" },
    })
  })

/** A git repository in which the contents are committed, open at its root or in one of its folders. */
export const openRepository = (contents: Contents = { "README.md": "# Project\n" }, folder = ".") =>
  Effect.gen(function* () {
    const repository = yield* TestRepository.make(contents)
    const worktree = repository.root
    const directory = join(worktree, folder)
    mkdirSync(directory, { recursive: true })
    return yield* opened(repository, { directory, worktree, project: { id: `test-${worktree}`, worktree, vcs: "git" } })
  })
