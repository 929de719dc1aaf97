/**
 * What the current directory's version control says: its branch, followed as it changes, and what isn't committed. Only
 * git is known; a project without it gets empty answers.
 */
import { Context, Effect, Layer, Schema } from "effect"
import { relative } from "node:path"
import { storagePath } from "../foundation/database/storedPath.ts"
import * as Event from "../foundation/event/Event.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"
import { type InstanceContext, InstanceRef, WorkspaceRef } from "../foundation/instance/InstanceRef.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import { makeGlobalNode } from "../foundation/service/Node.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import { FileChange } from "./FileDiff.ts"
import * as Git from "./Git.ts"
import { patchFiles } from "./patchFiles.ts"

/** Compare with the last commit, or with where the branch left the default one. */
export const Mode = Schema.Literals(["git", "branch"])
export type Mode = typeof Mode.Type

export const VcsInfo = Schema.Struct({
  branch: optionalOmitted(Schema.String),
  default_branch: optionalOmitted(Schema.String),
}).annotate({ identifier: "VcsInfo" })
export type VcsInfo = typeof VcsInfo.Type

/** Paths are relative to the root of the repository, whichever folder of it is open. */
export const VcsFileStatus = Schema.Struct({
  file: Schema.String,
  additions: Schema.Finite,
  deletions: Schema.Finite,
  status: FileChange,
}).annotate({ identifier: "VcsFileStatus" })
export type VcsFileStatus = typeof VcsFileStatus.Type

export const VcsFileDiff = Schema.Struct({
  file: Schema.String,
  patch: optionalOmitted(Schema.String),
  additions: Schema.Finite,
  deletions: Schema.Finite,
  status: optionalOmitted(FileChange),
}).annotate({ identifier: "VcsFileDiff" })
export type VcsFileDiff = typeof VcsFileDiff.Type

export const ApplyInput = Schema.Struct({ patch: Schema.String }).annotate({ identifier: "VcsApplyInput" })
export type ApplyInput = typeof ApplyInput.Type

export const ApplyResult = Schema.Struct({ applied: Schema.Boolean }).annotate({ identifier: "VcsApplyResult" })
export type ApplyResult = typeof ApplyResult.Type

export class VcsPatchApplyError extends Schema.TaggedError<VcsPatchApplyError>()("VcsPatchApplyError", {
  message: Schema.String,
  reason: Schema.Literals(["non-git", "not-clean"]),
}) {}

/** Without a branch, HEAD is detached. */
export const BranchUpdated = Event.define({
  type: "vcs.branch.updated",
  schema: { branch: optionalOmitted(Schema.String) },
})
export const Definitions = Event.inventory(BranchUpdated)

export interface Interface {
  /** Begins to follow the branch, and doesn't wait for git. */
  readonly init: () => Effect.Effect<void>
  readonly branch: () => Effect.Effect<string | undefined>
  readonly defaultBranch: () => Effect.Effect<string | undefined>
  readonly status: () => Effect.Effect<ReadonlyArray<VcsFileStatus>>
  /** Patches hold whole files unless `context` says how many unchanged lines surround a change. */
  readonly diff: (
    mode: Mode,
    options?: { readonly context?: number | undefined },
  ) => Effect.Effect<ReadonlyArray<VcsFileDiff>>
  /** All that isn't committed below the current directory, for `apply` in another working tree. */
  readonly diffRaw: () => Effect.Effect<string>
  readonly apply: (input: ApplyInput) => Effect.Effect<ApplyResult, VcsPatchApplyError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Vcs") {}

interface BranchState {
  current: string | undefined
  /** Read once: it hardly ever changes. */
  readonly root: Git.DefaultBranch | undefined
}

const byFile = (a: { readonly file: string }, b: { readonly file: string }) => a.file.localeCompare(b.file)

const isUntracked = ({ code }: Git.FileStatus) => code === "??"

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const git = yield* Git.Service
    const events = yield* EventV2Bridge.Service
    const scope = yield* Effect.scope

    const followHead = (instance: InstanceContext, state: BranchState) =>
      events.listen((event) =>
        Effect.gen(function* () {
          if (event.type !== "file.watcher.updated" || event.location?.directory !== instance.directory) return
          if (!String(event.data.file).endsWith("HEAD")) return
          const branch = yield* git.branch(instance.directory)
          if (branch === state.current) return
          state.current = branch
          yield* events.publish(BranchUpdated, { branch }).pipe(
            // The watcher's event comes from outside any instance.
            Effect.provideService(InstanceRef, instance),
            Effect.provideService(WorkspaceRef, event.location.workspaceID),
          )
        }),
      )

    const branches = yield* InstanceState.make((instance) =>
      Effect.gen(function* () {
        if (instance.project.vcs !== "git") return { current: undefined, root: undefined }
        const state: BranchState = yield* Effect.all(
          { current: git.branch(instance.directory), root: git.defaultBranch(instance.directory) },
          { concurrency: 2 },
        )
        yield* Effect.asVoid(Effect.acquireRelease(followHead(instance, state), (stop) => stop))
        return state
      }).pipe(Effect.withSpan("Vcs.state")),
    )

    /** Nothing without git. */
    const repository = Effect.map(InstanceState.context, (instance) =>
      instance.project.vcs === "git" ? instance : undefined,
    )

    /** The statistics of each file. Those that git doesn't know yet are counted apart. */
    const withStatistics = Effect.fnUntraced(function* (
      { directory, worktree }: InstanceContext,
      ref: string | undefined,
      files: ReadonlyArray<Git.FileStatus>,
    ) {
      const tracked = ref === undefined ? [] : yield* git.stats(directory, ref)
      const known = new Map(tracked.map((row) => [row.file, row]))
      const others = files.filter(({ file, status }) => status === "added" && !known.has(file)).map(({ file }) => file)
      const untracked = others.length === 0 ? [] : yield* git.statsUntracked(worktree, others)
      for (const row of untracked) known.set(row.file, row)
      return files.map(({ file, status }) => {
        const { additions, deletions } = known.get(file) ?? { additions: 0, deletions: 0 }
        return { file, additions, deletions, status }
      })
    })

    const diffAgainst = Effect.fnUntraced(function* (
      instance: InstanceContext,
      ref: string | undefined,
      context: number | undefined,
    ) {
      const { directory, worktree } = instance
      const [tracked, present] = yield* Effect.all(
        [ref === undefined ? Effect.succeed([]) : git.diff(directory, ref), git.status(directory)],
        { concurrency: 2 },
      )
      const others = ref === undefined ? present : present.filter(isUntracked)
      const files = [...new Map([...others, ...tracked].map((item) => [item.file, item])).values()].toSorted(byFile)
      const [counted, patches] = yield* Effect.all(
        [withStatistics(instance, ref, files), patchFiles(git, { directory, worktree, ref, context, tracked, files })],
        { concurrency: 2 },
      )
      return counted.map((item, place) => ({ ...item, patch: patches[place]! }))
    })

    /** Where the current branch left the default one; nothing on the default branch itself. */
    const forkPoint = Effect.fnUntraced(function* ({ directory }: InstanceContext) {
      const { current, root } = yield* InstanceState.get(branches)
      return root === undefined || root.name === current ? undefined : yield* git.mergeBase(directory, root.ref)
    })

    return Service.of({
      init: Effect.fn("Vcs.init")(() => Effect.asVoid(Effect.forkIn(InstanceState.get(branches), scope))),
      branch: Effect.fn("Vcs.branch")(() => InstanceState.use(branches, ({ current }) => current)),
      defaultBranch: Effect.fn("Vcs.defaultBranch")(() => InstanceState.use(branches, ({ root }) => root?.name)),

      status: Effect.fn("Vcs.status")(function* () {
        const instance = yield* repository
        if (!instance) return []
        const files = yield* git.status(instance.directory)
        const ref = (yield* git.hasHead(instance.directory)) ? "HEAD" : undefined
        return yield* withStatistics(instance, ref, files.toSorted(byFile))
      }),

      diff: Effect.fn("Vcs.diff")(function* (mode, { context } = {}) {
        const instance = yield* repository
        if (!instance) return []
        if (mode === "git") {
          const hasHead = yield* git.hasHead(instance.directory)
          return yield* diffAgainst(instance, hasHead ? "HEAD" : undefined, context)
        }
        const ref = yield* forkPoint(instance)
        return ref === undefined ? [] : yield* diffAgainst(instance, ref, context)
      }),

      diffRaw: Effect.fn("Vcs.diffRaw")(function* () {
        const instance = yield* repository
        if (!instance) return ""
        const { directory, worktree } = instance
        return yield* git.patchUncommitted(worktree, storagePath(relative(worktree, directory)) || ".")
      }),

      apply: Effect.fn("Vcs.apply")(function* ({ patch }) {
        const instance = yield* repository
        if (!instance) {
          const message = "Patch can't be applied because the project is not git-based"
          return yield* new VcsPatchApplyError({ message, reason: "non-git" })
        }
        const { exitCode } = yield* git.applyPatch(instance.worktree, patch)
        if (exitCode === 0) return { applied: true }
        return yield* new VcsPatchApplyError({ message: "Patch can't be applied", reason: "not-clean" })
      }),
    })
  }),
)

export const node = makeGlobalNode({ service: Service, layer, deps: [Git.node, EventV2Bridge.node] })

export const use = serviceUse(Service)
