/**
 * Further working trees of the current project, each in a folder of the engine's own and normally on a fresh branch:
 * places where an agent works without touching what the user has checked out. Trees that the user made are only listed.
 */
import { Cause, Context, Effect, Exit, FiberMap, Layer, Result, Schedule, Semaphore } from "effect"
import { basename, dirname, join } from "node:path"
import * as Global from "../../foundation/environment/Global.ts"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import { GlobalBus } from "../../foundation/event/GlobalBus.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { ProjectID } from "../../foundation/identifier/ProjectID.ts"
import * as Slug from "../../foundation/identifier/Slug.ts"
import * as InstanceState from "../../foundation/instance/InstanceState.ts"
import * as AppProcess from "../../foundation/process/AppProcess.ts"
import { makeGlobalNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as Git from "../../git/Git.ts"
import * as GitV2 from "../../git/GitV2.ts"
import { messageOf, runGitSafe } from "../../git/runGit.ts"
import { directoryAddress } from "../directoryAddress.ts"
import * as InstanceStore from "../InstanceStore.ts"
import * as Project from "../Project.ts"
import { claimFolder, leaveFolder } from "./claimFolder.ts"
import { cleanTree } from "./cleanTree.ts"
import { type FoundTree, makeOwnTrees } from "./ownTrees.ts"
import { makeStartScripts } from "./startScripts.ts"
import { makeTreeRemoval, treeRemovalDeps } from "./treeRemoval.ts"
import * as WorktreeEvent from "./WorktreeEvent.ts"
import {
  CreateFailedError,
  type CreateInput,
  type Info,
  ListFailedError,
  NameGenerationFailedError,
  NotGitError,
  RemoveFailedError,
  type RemoveInput,
  ResetFailedError,
  type ResetInput,
} from "./WorktreeInfo.ts"

export * from "./WorktreeInfo.ts"

/**
 * The name is free text and is made into a slug before use. Without one, the tree gets a random
 * slug.
 */
export interface WantedTree {
  readonly name?: string | undefined
  /** On no branch. */
  readonly detached?: boolean | undefined
}

/** All of it concerns the current directory's project. */
export interface Interface {
  /** Finds a name and a place that are free, and takes neither. */
  readonly makeWorktreeInfo: (wanted?: WantedTree) => Effect.Effect<Info, NotGitError | NameGenerationFailedError>
  /** Returns when git knows the tree. Files, the opened directory and start commands follow; an event tells of them. */
  readonly createFromInfo: (info: Info, startCommand?: string) => Effect.Effect<void, CreateFailedError>
  /**
   * Unlike `makeWorktreeInfo`, this takes the folder while it looks for a name, so two calls at
   * once can't get the same place.
   */
  readonly create: (
    input?: CreateInput,
  ) => Effect.Effect<Info, NotGitError | NameGenerationFailedError | CreateFailedError>
  /** All but the main one, the user's own too. */
  readonly list: () => Effect.Effect<ReadonlyArray<Info>, ListFailedError>
  /** The tree's own branch goes too, unless it alone has some commits. */
  readonly remove: (input: RemoveInput) => Effect.Effect<true, NotGitError | RemoveFailedError>
  /** Brings a tree back to the default branch, with nothing else in it. */
  readonly reset: (input: ResetInput) => Effect.Effect<true, NotGitError | ResetFailedError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Worktree") {}

/**
 * With a name given, one attempt goes to the plain name and 25 to the name with a random slug
 * added.
 */
const MAX_NAME_ATTEMPTS = 26
/**
 * The prefix is how removal and reset tell a branch of the engine's from one of the user's.
 * Branches made under another prefix would count as the user's and be left in place.
 */
const ownBranches = "tessaret/"
const notOwn = "This worktree wasn't made by the engine, which leaves it alone"

const toRemoveFailure = ({ message }: { readonly message: string }) => new RemoveFailedError({ message })

/** A tree "app" beside the main one "app" is known by the folder around it. */
const nameOf = (directory: string, main: string) => {
  // With the main tree at /code/app, /trees/blue/App has the same last part apart from case and is
  // called "blue", while /trees/Red is called "red".
  const name = basename(directory).toLowerCase()
  return name === basename(main).toLowerCase() ? basename(dirname(directory)) : name
}

const requireGit = Effect.gen(function* () {
  const instance = yield* InstanceState.context
  if (instance.project.vcs === "git") return instance
  return yield* new NotGitError({ message: "Worktrees are only supported for git projects" })
})

/**
 * The event carries the directory of the tree it is about, while project and workspace are those
 * of the instance that asked for it.
 */
const announce = Effect.fnUntraced(function* (directory: string, type: string, properties: object) {
  const { project } = yield* InstanceState.context
  const workspace = yield* InstanceState.workspaceID
  GlobalBus.emit("event", { directory, project: project.id, workspace, payload: { type, properties } })
})

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const processes = yield* AppProcess.Service
    const files = yield* FSUtil.Service
    const git = yield* GitV2.Service
    const { defaultBranch } = yield* Git.Service
    const instances = yield* InstanceStore.Service
    const projects = yield* Project.Service
    const ownTrees = makeOwnTrees(git, (yield* Global.Service).data)
    const removal = yield* makeTreeRemoval
    const runStartScripts = makeStartScripts(processes, projects)
    /** What goes on in each tree after its maker has had an answer. */
    const preparations = yield* FiberMap.make<string>()

    // A git command that fails still gives a result here, so callers have to look at `exitCode`
    // themselves.
    const run = (cwd: string, args: ReadonlyArray<string>) => runGitSafe(processes, args, { cwd })

    // Returns the first candidate that passes every check. `isOurs` decides last and may take the
    // folder; by default it agrees and takes nothing.
    const findPlace = Effect.fnUntraced(function* (
      { name, detached }: WantedTree,
      isOurs: (directory: string) => Effect.Effect<boolean> = () => Effect.succeed(true),
    ) {
      const instance = yield* requireGit
      const folder = ownTrees.folderOf(instance)
      // The folder around the trees is made even if the caller just wants a name.
      yield* Effect.orDie(files.ensureDir(folder))
      const base = Slug.from(name ?? "")
      for (let attempt = 0; attempt < MAX_NAME_ATTEMPTS; attempt++) {
        // For "my-feature" the first candidate is "my-feature" and later ones get a fresh slug
        // behind it. An empty base is filtered out, so the slug stands alone from the first
        // attempt on.
        const candidate = base && attempt === 0 ? base : [base, Slug.create()].filter(Boolean).join("-")
        const directory = join(directoryAddress(folder), candidate)
        const branch = ownBranches + candidate
        // The checks that merely look come before `isOurs`. Once that has claimed a folder the
        // search ends, so no claimed folder is left behind for want of a branch name.
        if (yield* files.existsSafe(directory)) continue
        const showBranch = ["show-ref", "--verify", "--quiet", `refs/heads/${branch}`]
        // Exit code 0 means that the branch exists, perhaps left over from a tree that was
        // removed. A detached tree needs no branch, so the question is skipped.
        if (!detached && (yield* run(instance.worktree, showBranch)).exitCode === 0) continue
        if (yield* isOurs(directory)) return { name: candidate, directory, ...(!detached && { branch }) }
      }
      return yield* new NameGenerationFailedError({ message: "Failed to generate a unique worktree name" })
    })

    // Fills the tree, opens it as an instance, reports it as ready and then runs the start
    // commands. The caller of `create` is gone by then, so a failed checkout or opening is logged
    // and sent as an event, and the later steps don't take place.
    const prepare = Effect.fn("Worktree.prepare")(function* ({ name, branch, directory }: Info, startCommand?: string) {
      const { project } = yield* InstanceState.context
      const fail = (reason: string, message: string) =>
        Effect.andThen(
          Effect.logError(reason, { directory, message }),
          announce(directory, WorktreeEvent.Failed.type, { message }),
        )
      // The tree was created without a checkout, so its folder has no files of the project yet.
      // This writes them from HEAD.
      const checkout = yield* run(directory, ["reset", "--hard"])
      if (checkout.exitCode !== 0)
        return yield* fail("worktree checkout failed", messageOf(checkout, "Failed to populate worktree"))
      // Taking the whole exit also catches defects, so that these too lead to a failure event.
      const opening = yield* Effect.exit(instances.load({ directory }))
      if (Exit.isFailure(opening))
        return yield* fail("worktree bootstrap failed", errorMessage(Cause.squash(opening.cause)))
      // Sent before the start commands, which may run for as long as the tree exists.
      yield* announce(directory, WorktreeEvent.Ready.type, { name, ...(branch !== undefined && { branch }) })
      yield* runStartScripts(directory, ProjectID.make(project.id), startCommand)
    })

    const createFromInfo = Effect.fn("Worktree.createFromInfo")(function* (info: Info, startCommand?: string) {
      const { directory, branch } = info
      const instance = yield* InstanceState.context
      const repository = yield* ownTrees.repositoryOf(instance)
      const creation = git.worktree.create({ repository, directory, branch, checkout: false })
      // Of all the steps here, this is the one whose failure the caller gets to see.
      yield* Effect.mapError(creation, ({ message }) => new CreateFailedError({ message }))
      // The tree exists by now, so a failure to note it with the project doesn't undo or fail the
      // creation.
      yield* Effect.ignoreCause(projects.addSandbox(ProjectID.make(instance.project.id), directory))
      const preparation = Effect.catchCause(prepare(info, startCommand), (cause) =>
        Effect.logError("worktree bootstrap failed", cause),
      )
      // Starts the work in the background and returns. The directory is the key, by which
      // `removeOwn` finds and stops it later.
      yield* FiberMap.run(preparations, directory, preparation)
    })

    // With pauses of 100 milliseconds this waits up to about 4.9 seconds on Windows and 0.4
    // seconds elsewhere, besides the time of the attempts. A folder that is already gone is no
    // error.
    const deleteDirectory = (directory: string) =>
      // Other programs, above all on Windows, let go of files a little later.
      Effect.retry(files.remove(directory, { recursive: true, force: true }), {
        times: process.platform === "win32" ? 49 : 4,
        schedule: Schedule.spaced("100 millis"),
      })

    // The check and the removal must be one step. If branches A and B end in the same commit and
    // were handled at once, each could be found kept by the other, and both would go.
    const oneAtATime = Semaphore.makeUnsafe(1).withPermits(1)
    /** Of two branches that have the same commits, one has to stay. */
    const removeBranch = Effect.fnUntraced(function* (repository: GitV2.Repository, branch: string) {
      const isKept = yield* git.history.isKept(repository, `refs/heads/${branch}`, branch)
      // A branch that alone holds some commits simply stays. That is no failure of the removal.
      if (isKept) yield* git.branch.remove(repository, branch)
    }, oneAtATime)

    /** Git takes a folder without a link for a part of the repository around it, which may be the user's. */
    const isLinked = (directory: string) =>
      Effect.map(git.repo.discover(directory), (found) => found?.worktree === directory)

    const removeOwn = Effect.fnUntraced(function* (directory: string, projectID: ProjectID, found: FoundTree) {
      const { repository, tree } = found
      // Background work and the open instance are ended before anything is deleted, as they could
      // otherwise go on writing into the folder.
      yield* FiberMap.remove(preparations, directory)
      yield* instances.disposeDirectory(directory)
      // Git refuses a tree that has lost its link to the repository.
      if (!(yield* isLinked(directory))) yield* deleteDirectory(directory)
      // Without an entry in git there is just a folder at one of the engine's places, and deleting
      // that is enough.
      if (tree) {
        const removed = yield* Effect.result(removal.remove({ repository, directory, projectID, force: true }))
        // A failure counts if git still lists the tree. Otherwise git has let go of it, and what
        // is left of the folder is deleted below with several attempts.
        const isLeft = Result.isFailure(removed) && (yield* ownTrees.listed(repository, directory))
        if (isLeft) return yield* removed.failure
      }
      yield* deleteDirectory(directory)
      // This comes last because git refuses to delete a branch that is checked out in a tree. If
      // the user had switched the tree to "fix", the prefix doesn't match and the branch stays.
      if (tree?.branch?.startsWith(ownBranches)) yield* removeBranch(repository, tree.branch)
    })

    // The steps that can refuse, from the link to the saving of commits, come before the files are
    // touched. Failures are plain messages here, and `reset` makes its error of them.
    const wipe = Effect.fnUntraced(function* (directory: string, repository: GitV2.Repository, branch?: string) {
      if (!(yield* isLinked(directory))) return yield* Effect.fail("The worktree has lost its link to the repository")
      const target = yield* defaultBranch(directory)
      if (!target) return yield* Effect.fail("Default branch not found")
      const { name, ref } = target
      // For a local default branch both are the same, as with "main" and "main". With "main" and
      // "origin/main" the branch belongs to a remote.
      const isRemote = ref !== name
      if (isRemote) {
        // Cuts off the branch name and the slash: "origin/main" without its last 5 characters is
        // "origin". Counting from the end also works for branch names that contain slashes.
        const remote = ref.slice(0, -name.length - 1)
        // The "--" keeps the remote's name from being read as an option, and the "+" lets the
        // fetched ref move even if the remote's history was rewritten.
        const fetched = yield* run(directory, ["fetch", "--", remote, `+refs/heads/${name}:refs/remotes/${ref}`])
        if (fetched.exitCode !== 0) return yield* Effect.fail(messageOf(fetched, `Failed to fetch ${ref}`))
      }
      const ownBranch = branch?.startsWith(ownBranches) ? branch : undefined
      // Must come before HEAD moves, since afterwards the commits might have no name. If it fails,
      // the reset ends here.
      yield* Effect.mapError(removal.keepCommits(repository, directory, ownBranch), ({ message }) => message)
      // The user's branch may be checked out here by now. It stays where it is.
      if (!ownBranch) yield* run(directory, ["update-ref", "--no-deref", "HEAD", "HEAD"])
      // Written out in full, the ref can't be mistaken for a tag of the same name.
      yield* cleanTree(run, files, directory, isRemote ? `refs/remotes/${ref}` : `refs/heads/${name}`)
    })

    return Service.of({
      makeWorktreeInfo: Effect.fn("Worktree.makeWorktreeInfo")((wanted = {}) => findPlace(wanted)),
      createFromInfo,
      create: Effect.fn("Worktree.create")(function* ({ name, startCommand } = {}) {
        // If someone else takes the folder between the look and the claim, the claim answers false
        // and the search goes on with the next candidate.
        const info = yield* findPlace({ name }, (directory) => Effect.orDie(claimFolder(files, directory)))
        // After a failed or interrupted creation the claimed folder is given up. Once
        // `createFromInfo` has returned, the folder belongs to the tree.
        yield* Effect.onError(createFromInfo(info, startCommand), () => leaveFolder(info.directory))
        return info
      }),
      list: Effect.fn("Worktree.list")(function* () {
        const instance = yield* InstanceState.context
        // Listing is harmless without git, so it gives an empty list where the other operations
        // fail with `NotGitError`.
        if (instance.project.vcs !== "git") return []
        const listing = git.worktree.list(yield* ownTrees.repositoryOf(instance))
        const trees = yield* Effect.mapError(listing, ({ message }) => new ListFailedError({ message }))
        const main = directoryAddress(instance.project.worktree)
        return trees.flatMap(({ kind, branch, directory: printed }) => {
          const directory = directoryAddress(printed)
          // The project's own folder is left out by its address as well, in case git calls another
          // tree the main one.
          if (kind === "main" || directory === main) return []
          return [{ name: nameOf(directory, main), ...(branch !== undefined && { branch }), directory }]
        })
      }),
      remove: Effect.fn("Worktree.remove")(function* ({ directory: written }) {
        const instance = yield* requireGit
        const projectID = ProjectID.make(instance.project.id)
        const directory = directoryAddress(written)
        const found = yield* Effect.mapError(ownTrees.find(instance, directory), toRemoveFailure)
        // There are three cases: a tree or folder that isn't the engine's is refused, one of its
        // own is deleted, and for a place with nothing there just the notes are cleared, which
        // counts as success.
        const isThere = found.tree !== undefined || (yield* files.existsSafe(directory))
        if (isThere && !found.isOwn) return yield* new RemoveFailedError({ message: notOwn })
        if (found.isOwn) yield* Effect.mapError(removeOwn(directory, projectID, found), toRemoveFailure)
        // The directory may have been noted as the caller writes it or by its address. The set
        // avoids doing it twice when both are the same.
        for (const noted of new Set([directory, written])) yield* removal.forget(projectID, noted)
        return true as const
      }),
      reset: Effect.fn("Worktree.reset")(function* (input) {
        const instance = yield* requireGit
        const directory = directoryAddress(input.directory)
        const refuse = (message: string) => new ResetFailedError({ message })
        const found = yield* Effect.mapError(ownTrees.find(instance, directory), ({ message }) => refuse(message))
        const { repository, tree, isOwn } = found
        // Asked first, so that the main tree and the current one get this message and not the one
        // about trees that the engine didn't make.
        if (tree?.kind === "main" || directory === directoryAddress(instance.worktree))
          return yield* refuse("Cannot reset the primary workspace")
        if (!tree) return yield* refuse("Worktree not found")
        if (!isOwn) return yield* refuse(notOwn)
        yield* Effect.mapError(wipe(directory, repository, tree.branch), refuse)
        // Runs without a start command of the call's own, because the one once given to `create`
        // isn't stored here.
        const scripts = Effect.catchCause(runStartScripts(directory, ProjectID.make(instance.project.id)), (cause) =>
          Effect.logError("worktree start task failed", cause),
        )
        // The answer doesn't wait for the scripts. Under the same key they replace what may still
        // be running for this tree, and a later removal stops them.
        yield* FiberMap.run(preparations, directory, scripts)
        return true as const
      }),
    })
  }),
)

export const node = makeGlobalNode({
  service: Service,
  layer,
  deps: [AppProcess.node, FSUtil.node, Git.node, Global.node, ...treeRemovalDeps],
})

export const use = serviceUse(Service)
