/** How the stored documents of earlier builds come to their present places, oldest step first. */
import { basename, join } from "node:path"
import { Effect, Exit, Option, Schema } from "effect"
import * as Global from "../../foundation/environment/Global.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { NonNegativeInt } from "../../foundation/wholeNumbers.ts"
import * as Git from "../../git/Git.ts"
import { fileOf, type Key, writeDocument } from "./StorageFolder.ts"

const keepingTheRest = <Fields extends Schema.Struct.Fields>(fields: Fields) =>
  Schema.StructWithRest(Schema.Struct(fields), [Schema.Record(Schema.String, Schema.Unknown)])

const WithRoot = keepingTheRest({
  path: Schema.optionalKey(keepingTheRest({ root: Schema.optionalKey(Schema.String) })),
})
const WithID = keepingTheRest({ id: Schema.String })
const WithDiffs = keepingTheRest({
  id: Schema.String,
  projectID: Schema.String,
  summary: keepingTheRest({
    diffs: Schema.Array(keepingTheRest({ additions: NonNegativeInt, deletions: NonNegativeInt })),
  }),
})

const rootIn = Schema.decodeUnknownOption(WithRoot)
const idIn = (document: unknown) => Option.getOrUndefined(Schema.decodeUnknownOption(WithID)(document))?.id
const diffsIn = Schema.decodeUnknownOption(WithDiffs)

export const folderOf = ({ data }: Pick<Global.Directories, "data">) => join(data, "storage")

const write = Effect.fnUntraced(function* (key: Key, document: unknown) {
  yield* writeDocument(yield* fileOf(folderOf(yield* Global.Service), key), document)
})

const documentsIn = (cwd: string) => FSUtil.use.glob("*.json", { cwd, absolute: true })

/** Copies the documents of a folder below a key, and gives each with what it holds. */
const copyAll = Effect.fnUntraced(function* (from: string, to: Key) {
  const copied: Array<unknown> = []
  for (const file of yield* documentsIn(from)) {
    const document = yield* FSUtil.use.readJson(file)
    const key = [...to, basename(file, ".json")]
    yield* Effect.logInfo("copying", { from: file, to: key.join("/") })
    yield* write(key, document)
    copied.push(document)
  }
  return copied
})

/** The first commits name a repository, wherever it lies. */
const firstCommit = Effect.fnUntraced(function* (cwd: string) {
  const { text } = yield* Git.use.run(["rev-list", "--max-parents=0", "--all"], { cwd })
  return text()
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean)
    .toSorted()[0]
})

/** Messages tell where their session was at work. */
const worktreeOf = Effect.fnUntraced(function* (messages: string) {
  for (const file of yield* FSUtil.use.glob("*/*.json", { cwd: messages, absolute: true })) {
    const root = Option.getOrUndefined(rootIn(yield* FSUtil.use.readJson(file)))?.path?.root
    if (root) return root
  }
  return "/"
})

const copyProject = Effect.fnUntraced(function* (folder: string) {
  const sessions = join(folder, "storage", "session")
  const worktree = yield* worktreeOf(join(sessions, "message"))
  const id = (yield* FSUtil.use.isDir(worktree)) ? yield* firstCommit(worktree) : undefined
  if (id === undefined) return
  const now = Date.now()
  yield* write(["project", id], { id, vcs: "git", worktree, time: { created: now, initialized: now } })

  yield* Effect.logInfo(`migrating sessions for project ${id}`)
  for (const session of (yield* copyAll(join(sessions, "info"), ["session", id])).map(idIn)) {
    if (session === undefined) continue
    yield* Effect.logInfo(`migrating messages for session ${session}`)
    for (const message of (yield* copyAll(join(sessions, "message", session), ["message", session])).map(idIn)) {
      if (message === undefined) continue
      yield* Effect.logInfo(`migrating parts for message ${message}`)
      yield* copyAll(join(sessions, "part", session, message), ["part", message])
    }
  }
})

/** From a folder for each project to one for all. What was there stays. */
const shareFolder = Effect.fn("Storage.migration.1")(function* () {
  const projects = join((yield* Global.Service).data, "project")
  for (const name of yield* FSUtil.use.glob("*", { cwd: projects, include: "all" })) {
    const folder = join(projects, name)
    if (!(yield* FSUtil.use.isDir(folder))) continue
    yield* Effect.logInfo(`migrating project ${name}`)
    if (name !== "global") yield* copyProject(folder)
  }
})

/** The differences of a session move into a document of their own; their numbers stay. */
const separateDiffs = Effect.fn("Storage.migration.2")(function* () {
  const cwd = folderOf(yield* Global.Service)
  for (const file of yield* FSUtil.use.glob("session/*/*.json", { cwd, absolute: true })) {
    const session = Option.getOrUndefined(diffsIn(yield* FSUtil.use.readJson(file)))
    if (!session) continue
    const { diffs } = session.summary
    const total = (count: "additions" | "deletions") => diffs.reduce((sum, diff) => sum + diff[count], 0)
    yield* write(["session_diff", session.id], diffs)
    yield* write(["session", session.projectID, session.id], {
      ...session,
      summary: { additions: total("additions"), deletions: total("deletions") },
    })
  }
})

const migrations = [shareFolder, separateDiffs]

/** Does what remains to be done, up to the first failure. The engine's next start tries that again. */
export const migrate = Effect.gen(function* () {
  const marker = join(folderOf(yield* Global.Service), "migration")
  const text = yield* Effect.orElseSucceed(FSUtil.use.readFileString(marker), () => "")
  const done = Number.parseInt(text, 10) || 0
  for (const [index, migration] of migrations.entries()) {
    if (index < done) continue
    yield* Effect.logInfo("running migration", { index })
    const exit = yield* Effect.exit(Effect.andThen(migration(), FSUtil.use.writeWithDirs(marker, String(index + 1))))
    if (Exit.isFailure(exit)) return yield* Effect.logError("failed to run migration", { index }, exit.cause)
  }
})
