/**
 * Which project a directory belongs to. Clones of one repository are one project, told by their remote; a repository
 * without one keeps the identifier that it once got.
 */
import { Context, Effect, Layer, Schema } from "effect"
import { randomUUID } from "node:crypto"
import { join, parse } from "node:path"
import { AbsolutePath } from "../foundation/database/storedPath.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import { ProjectID } from "../foundation/identifier/ProjectID.ts"
import { makeGlobalNode } from "../foundation/service/Node.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import * as GitV2 from "../git/GitV2.ts"
import * as ProjectDirectories from "./ProjectDirectories.ts"
import { remoteIdentifier } from "./remoteIdentifier.ts"

export { ProjectID as ID }

export const Vcs = Schema.Literal("git")
export type Vcs = typeof Vcs.Type

export const Info = Schema.Struct({ id: ProjectID }).annotate({ identifier: "Project.Info" })
export type Info = typeof Info.Type

export interface Resolution {
  /** The identifier that the repository was last opened with. */
  readonly previous?: ProjectID | undefined
  readonly id: ProjectID
  /** The root of the working tree, or of the file system when the directory lies in no repository. */
  readonly directory: AbsolutePath
  readonly vcs?: { readonly type: Vcs; readonly store: AbsolutePath } | undefined
}

export interface Interface {
  readonly resolve: (directory: string) => Effect.Effect<Resolution>
  readonly directories: (
    input: ProjectDirectories.ListInput,
  ) => Effect.Effect<ReadonlyArray<ProjectDirectories.Directory>>
  /** Notes the identifier in the repository. One that can't be written to does without. */
  readonly commit: (input: { readonly store: string; readonly id: ProjectID }) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/ProjectV2") {}

/** Lies in what all working trees of a repository share. */
const identityFile = (store: string) => join(store, "tessaret")

/** Identifiers become names of folders, and a repository may come from anywhere. */
const isIdentifier = (text: string) => /^[\w-][\w.-]*$/.test(text)

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const files = yield* FSUtil.Service
    const git = yield* GitV2.Service
    const directories = yield* ProjectDirectories.Service

    const noted = Effect.fnUntraced(function* (store: string) {
      const file = identityFile(store)
      if (!(yield* files.isFile(file))) return undefined
      const text = yield* Effect.orElseSucceed(files.readFileString(file), () => "")
      return isIdentifier(text.trim()) ? ProjectID.make(text.trim()) : undefined
    })

    /** In one step, and never through a link: it may lead to any of the user's files. */
    const note = Effect.fnUntraced(function* (store: string, id: ProjectID) {
      const draft = `${identityFile(store)}.${randomUUID()}.tmp`
      yield* Effect.andThen(files.writeFileString(draft, id), files.rename(draft, identityFile(store))).pipe(
        Effect.onError(() => Effect.ignore(files.remove(draft))),
      )
    })

    const ofRemote = Effect.fnUntraced(function* (repository: GitV2.Repository) {
      const id = remoteIdentifier((yield* git.remote.get(repository)) ?? "")
      return id === undefined ? undefined : ProjectID.make(id)
    })

    const ofFirstCommit = Effect.fnUntraced(function* (repository: GitV2.Repository) {
      const [commit] = yield* git.history.rootCommits(repository)
      return commit === undefined ? ProjectID.global : ProjectID.make(commit)
    })

    return Service.of({
      resolve: Effect.fn("Project.resolve")(function* (directory) {
        const repository = yield* git.repo.discover(directory)
        if (!repository) return { id: ProjectID.global, directory: AbsolutePath.make(parse(directory).root) }
        const { worktree, commonDirectory: store } = repository
        const previous = yield* noted(store)
        const id = (yield* ofRemote(repository)) ?? previous ?? (yield* ofFirstCommit(repository))
        return { ...(previous && { previous }), id, directory: worktree, vcs: { type: "git" as const, store } }
      }),
      directories: Effect.fn("Project.directories")(({ projectID }) => directories.list(projectID)),
      commit: Effect.fn("Project.commit")(({ store, id }) => Effect.ignore(note(store, id))),
    })
  }),
)

export const node = makeGlobalNode({
  service: Service,
  layer,
  deps: [FSUtil.node, GitV2.node, ProjectDirectories.node],
})

export const use = serviceUse(Service)
