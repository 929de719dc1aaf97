/**
 * Checkouts of repositories that people refer to. All engines of the machine share them, and one works on a checkout at a
 * time.
 */
import { Context, Effect, Layer } from "effect"
import { dirname, join } from "node:path"
import * as Global from "../../foundation/environment/Global.ts"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import * as EffectFlock from "../../foundation/lock/EffectFlock.ts"
import { makeGlobalNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as GitV2 from "../GitV2.ts"
import * as Repository from "./Repository.ts"
import * as Errors from "./repositoryCacheErrors.ts"

export * from "./repositoryCacheErrors.ts"

export interface Checkout {
  readonly repository: string
  readonly host: string
  readonly remote: string
  readonly localPath: string
  readonly status: "cloned" | "refreshed" | "cached"
  readonly head?: string | undefined
  /** Absent when HEAD is detached. */
  readonly branch?: string | undefined
}

export interface Interface {
  readonly ensure: (input: {
    readonly reference: Repository.RepositoryReference
    /** The remote's default one unless given. */
    readonly branch?: string | undefined
    /** Asks the remote for what has changed since. */
    readonly refresh?: boolean
  }) => Effect.Effect<Checkout, Errors.CacheError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/RepositoryCache") {}

export const parseRemote = (repository: string) =>
  Effect.try({
    try: () => Repository.parseRemote(repository),
    catch: (error) => new Errors.InvalidRepositoryError({ repository, message: errorMessage(error) }),
  })

export const validateBranch = (branch: string) =>
  Effect.try({
    try: () => Repository.validateBranch(branch),
    catch: (error) => new Errors.InvalidBranchError({ branch, message: errorMessage(error) }),
  })

/** Git leaves them behind when it is ended in the middle, and then refuses to go on. */
const gitLocks = ["index.lock", "shallow.lock", "HEAD.lock"]

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const git = yield* GitV2.Service
    const files = yield* FSUtil.Service
    const locks = yield* EffectFlock.Service
    const { repos } = yield* Global.Service

    const onFiles = <A>(operation: string, path: string, work: Effect.Effect<A, Error>) =>
      Effect.mapError(work, ({ message }) => new Errors.OperationError({ operation, path, message }))

    const removeStale = (path: string) =>
      onFiles("remove stale cache", path, files.remove(path, { recursive: true, force: true }))

    /** The checkout at that place, if it is one of this very repository. */
    const find = Effect.fnUntraced(function* (path: string, { remote, ...reference }: Repository.RepositoryReference) {
      const found = yield* git.repo.discover(path)
      if (!found || found.worktree !== (yield* files.resolve(path))) return undefined
      const origin = Repository.parse((yield* git.remote.get(found)) ?? "")
      const target = Repository.parse(remote) ?? { remote, ...reference }
      return origin && Repository.same(origin, target) ? found : undefined
    })

    /** It takes its place when it is complete. */
    const clone = Effect.fnUntraced(function* (
      path: string,
      { remote, label: repository }: Repository.RepositoryReference,
      branch?: string,
    ) {
      const draft = `${path}.new`
      yield* removeStale(draft)
      yield* git.repo
        .clone({ remote, directory: draft, branch })
        .pipe(Effect.mapError(({ message }) => new Errors.CloneFailedError({ repository, message })))
      yield* removeStale(path)
      yield* onFiles("ensure cache directory", path, files.rename(draft, path))
    })

    const refresh = Effect.fnUntraced(function* (found: GitV2.Repository, repository: string, wanted?: string) {
      const fetchFailed = Effect.mapError(
        ({ message }: GitV2.OperationError) => new Errors.FetchFailedError({ repository, message }),
      )
      const reset = (revision: string) =>
        git.sync
          .resetHard(found, revision)
          .pipe(Effect.mapError(({ message }) => new Errors.ResetFailedError({ repository, message })))
      for (const lock of gitLocks) yield* Effect.ignore(files.remove(join(found.gitDirectory, lock), { force: true }))
      yield* fetchFailed(git.sync.fetchRemotes(found))
      if (wanted !== undefined) yield* fetchFailed(git.sync.fetchBranch(found, { branch: wanted }))
      const branch = wanted ?? (yield* git.history.defaultRemoteBranch(found))
      // What was changed here, or half written, would be in the way.
      yield* reset("HEAD")
      if (branch !== undefined)
        yield* git.sync
          .checkoutRemoteBranch(found, { branch })
          .pipe(Effect.mapError(({ message }) => new Errors.CheckoutFailedError({ repository, branch, message })))
      const target = branch ?? (yield* git.history.branch(found))
      yield* reset(target === undefined ? "HEAD" : `origin/${target}`)
    })

    const ensure: Interface["ensure"] = Effect.fn("RepositoryCache.ensure")(function* ({
      reference,
      branch,
      refresh: isRefresh = false,
    }) {
      if (branch !== undefined) yield* validateBranch(branch)
      const { label: repository, host, remote } = reference
      const localPath = Repository.cachePath(repos, reference, branch)
      const work = Effect.gen(function* () {
        yield* onFiles("ensure cache directory", localPath, files.ensureDir(dirname(localPath)))
        const present = yield* find(localPath, reference)
        if (!present) yield* clone(localPath, reference, branch)
        else if (isRefresh) yield* refresh(present, repository, branch)
        const status = present ? (isRefresh ? "refreshed" : "cached") : "cloned"
        const found = yield* git.repo.discover(localPath)
        const at = found && { head: yield* git.history.head(found), branch: yield* git.history.branch(found) }
        return { repository, host, remote, localPath, status, ...at } as const
      })
      return yield* locks
        .withLock(work, `repository-cache:${localPath}`)
        .pipe(
          Effect.mapError((error) =>
            Errors.isError(error) ? error : new Errors.LockFailedError({ localPath, message: errorMessage(error) }),
          ),
        )
    })

    return Service.of({ ensure })
  }),
)

export const node = makeGlobalNode({
  service: Service,
  layer,
  deps: [GitV2.node, FSUtil.node, EffectFlock.node, Global.node],
})

export const use = serviceUse(Service)
