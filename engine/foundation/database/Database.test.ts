import { fork } from "node:child_process"
import { once } from "node:events"
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { afterAll, assert, beforeAll, describe, it } from "@effect/vitest"
import { Cause, Deferred, Effect, Exit, Fiber, Logger } from "effect"
import { SafeIntegers } from "effect/sql/SqlClient"
import type { SqlError } from "effect/sql/SqlError"
import * as Database from "./Database.ts"
import { eq } from "./drizzle.ts"
import { AbsolutePath } from "./storedPath.ts"
import { AccountStateTable, AccountTable } from "./tables/account.ts"
import { ProjectTable, WorkspaceTable } from "./tables/project.ts"
import { MessageTable, PartTable, SessionTable } from "./tables/session.ts"

let folder: string
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "database-"))
})
afterAll(() => rmSync(folder, { recursive: true }))

describe("the database file", () => {
  const place = { wanted: undefined, data: "/data", channel: "local", sharedByChannels: false }

  it.each([
    [{}, "/data/tessaret-local.db"],
    [{ channel: "feature/new menu" }, "/data/tessaret-feature-new-menu.db"],
    [{ channel: "beta" }, "/data/tessaret.db"],
    [{ sharedByChannels: true }, "/data/tessaret.db"],
    [{ wanted: "" }, "/data/tessaret-local.db"],
    [{ wanted: ":memory:" }, ":memory:"],
    [{ wanted: "/elsewhere/a.db", channel: "beta" }, "/elsewhere/a.db"],
    [{ wanted: "../a.db" }, "/a.db"],
  ])("for %o is %s", (given, path) => {
    assert.strictEqual(Database.pathOf({ ...place, ...given }), path)
  })

  it.effect("is readable by its owner only, like those that SQLite puts beside it", () => {
    const file = join(folder, "private.db")
    return Effect.gen(function* () {
      yield* Database.Service
      for (const name of [file, `${file}-wal`, `${file}-shm`]) assert.strictEqual(statSync(name).mode & 0o777, 0o600)
    }).pipe(Effect.provide(Database.layerFromPath(file)))
  })

  it.effect("begins anew when it is damaged, and the damaged one is kept", () => {
    const file = join(folder, "damaged.db")
    writeFileSync(file, "no database".repeat(1000))
    return Effect.gen(function* () {
      const { db } = yield* Database.Service
      assert.deepStrictEqual(yield* db.all("SELECT * FROM session"), [])
      const kept = readdirSync(folder).filter((name) => name.startsWith("damaged.db.damaged-"))
      assert.deepStrictEqual(
        kept.map((name) => readFileSync(join(folder, name), "utf8").slice(0, 11)),
        ["no database"],
      )
    }).pipe(Effect.provide([Database.layerFromPath(file), Logger.layer([])]))
  })

  it("can be created by several engines at once", async () => {
    const program = join(import.meta.dirname, "testing", "openOnCue.ts")
    const engines = Array.from({ length: 3 }, () => fork(program))
    await Promise.all(engines.map((engine) => once(engine, "message")))
    const ended = engines.map((engine) => once(engine, "exit"))
    for (const engine of engines) engine.send(join(folder, "shared.db"))
    for (const end of ended) assert.deepStrictEqual(await end, [0, null])
  }, 90_000)
})

describe("another engine's lock", () => {
  /** Returns only when the lock is taken. It is given back by this process's own event loop. */
  const lockFor = (milliseconds: number, file: string) =>
    Effect.sync(() => {
      const other = new DatabaseSync(file)
      other.exec("PRAGMA journal_mode = WAL; BEGIN IMMEDIATE")
      setTimeout(() => other.close(), milliseconds)
    })

  it.effect("is waited for while the rest of the engine goes on", () => {
    const file = join(folder, "in use.db")
    return Effect.gen(function* () {
      const { db } = yield* Database.Service
      yield* lockFor(200, file)
      yield* db.run("INSERT INTO event_sequence VALUES ('a', 0, NULL)")
      yield* lockFor(200, file)
      yield* db.transaction((tx) => tx.run("DELETE FROM event_sequence"), { behavior: "immediate" })
    }).pipe(Effect.provide(Database.layerFromPath(file)))
  })

  it.effect("is waited for longer by an engine that starts", () => {
    const file = join(folder, "migrating.db")
    return Effect.gen(function* () {
      yield* lockFor(500, file)
      const { db } = yield* Effect.provide(Database.Service, Database.layerFromPath(file, 20))
      assert.isDefined(db)
    })
  })
})

/** A database of its own for each test, with one project. */
const withProject = <A, E>(test: (db: Database.Interface["db"]) => Effect.Effect<A, E>) =>
  Effect.gen(function* () {
    const { db } = yield* Database.Service
    yield* db.insert(ProjectTable).values({ id: "a", worktree: AbsolutePath.make("/a"), sandboxes: [] })
    return yield* test(db)
  }).pipe(Effect.provide(Database.layerFromPath(":memory:")))

const renameTo = (name: string) => (db: Database.Interface["db"]) =>
  db.update(ProjectTable).set({ name }).where(eq(ProjectTable.id, "a"))

const names = (db: Database.Interface["db"]) =>
  Effect.map(db.select({ name: ProjectTable.name }).from(ProjectTable), (rows) => rows.map(({ name }) => name))

describe("a transaction", () => {
  it.effect("keeps other tasks waiting until it is through, and takes everything back when it is interrupted", () =>
    withProject(
      Effect.fnUntraced(function* (db) {
        const isOpen = yield* Deferred.make<void>()
        const transaction = yield* Effect.forkChild(
          db.transaction(() =>
            // What the task does through the outer handle belongs to the transaction, too.
            Effect.andThen(
              renameTo("half done")(db),
              Effect.andThen(Deferred.succeed(isOpen, undefined), Effect.never),
            ),
          ),
        )
        yield* Deferred.await(isOpen)
        const other = yield* Effect.forkChild(names(db), { startImmediately: true })
        yield* Effect.yieldNow
        assert.isUndefined(other.pollUnsafe())
        yield* Fiber.interrupt(transaction)
        assert.deepStrictEqual(yield* Fiber.join(other), [null])
      }),
    ),
  )

  it.effect("inside another one fails alone", () =>
    withProject(
      Effect.fnUntraced(function* (db) {
        yield* db.transaction(
          Effect.fnUntraced(function* (tx) {
            yield* renameTo("outer")(tx)
            const inner = tx.transaction((tx) => Effect.andThen(renameTo("inner")(tx), Effect.fail("changed my mind")))
            assert.strictEqual(yield* Effect.flip(inner), "changed my mind")
          }),
          { behavior: "immediate" },
        )
        assert.deepStrictEqual(yield* names(db), ["outer"])
      }),
    ),
  )
})

describe("a statement", () => {
  it.effect("fails with the reason that SQLite gives, unless it is a mistake of the program", () =>
    withProject(
      Effect.fnUntraced(function* (db) {
        const event = (id: string) => db.run("INSERT INTO event VALUES (?, 'a', 0, 't', '{}')", [id])
        const reasonOf = <A>(statement: Effect.Effect<A, SqlError>) =>
          Effect.map(Effect.flip(statement), ({ reason }) => reason)
        assert.strictEqual((yield* reasonOf(event("1")))._tag, "ConstraintError")
        yield* db.run("INSERT INTO event_sequence VALUES ('a', 0, NULL)")
        yield* event("1")
        const twice = yield* reasonOf(event("2"))
        assert.strictEqual(twice._tag === "UniqueViolation" && twice.constraint, "event.aggregate_id, event.seq")
        const mistake = yield* Effect.exit(db.run("SELECT nothing"))
        assert.isTrue(Exit.isFailure(mistake) && Cause.hasDies(mistake.cause))
      }),
    ),
  )

  it.effect("stands alone in its text", () =>
    withProject(
      Effect.fnUntraced(function* (db) {
        const two = yield* Effect.exit(db.run("UPDATE project SET name = 'x'; DELETE FROM project"))
        assert.isTrue(Exit.isFailure(two) && Cause.hasDies(two.cause))
        yield* db.run("UPDATE project SET name = 'a;b'; -- done")
        assert.deepStrictEqual(yield* names(db), ["a;b"])
      }),
    ),
  )

  it.effect("reads integers exactly when it is asked to, and otherwise as numbers", () =>
    withProject(
      Effect.fnUntraced(function* (db) {
        const add = "INSERT INTO event_sequence VALUES ('a', 9007199254740993, NULL) RETURNING seq"
        assert.deepStrictEqual(yield* db.values(add), [[2 ** 53]])
        assert.deepStrictEqual(yield* db.values("SELECT seq, 1, 'b' FROM event_sequence"), [[2 ** 53, 1, "b"]])
        const [large] = yield* Effect.provideService(db.all("SELECT 9007199254740993 AS n"), SafeIntegers, true)
        assert.strictEqual(large?.["n"], 9007199254740993n)
        const [small] = yield* db.all("SELECT 1 AS n")
        assert.strictEqual(small?.["n"], 1)
      }),
    ),
  )
})

describe("typed tables", () => {
  it.effect("keep paths, lists and times as their writers mean them", () =>
    withProject(
      Effect.fnUntraced(function* (db) {
        const sandboxes = ["/a/b", "/c"].map((path) => AbsolutePath.make(path))
        yield* db.update(ProjectTable).set({ sandboxes, commands: { start: "npm ci" }, time_updated: 1 })
        const [project] = yield* db.select().from(ProjectTable)
        assert.deepInclude(project, { sandboxes, commands: { start: "npm ci" }, time_updated: 1 })
        assert.closeTo(project?.time_created ?? 0, Date.now(), 60_000)
        yield* renameTo("b")(db)
        const [renamed] = yield* db.select().from(ProjectTable)
        assert.isAbove(renamed?.time_updated ?? 0, 1)
        assert.strictEqual(renamed?.time_created, project?.time_created)

        const joined = db
          .select()
          .from(ProjectTable)
          .leftJoin(WorkspaceTable, eq(WorkspaceTable.project_id, ProjectTable.id))
        assert.deepStrictEqual(yield* joined, [{ project: renamed!, workspace: null }])
      }),
    ),
  )

  it.effect("lose what belonged to a row that is deleted", () =>
    withProject(
      Effect.fnUntraced(function* (db) {
        const session = { id: "s", project_id: "a", slug: "", directory: "", title: "", version: "" }
        yield* db.insert(SessionTable).values(session)
        yield* db.insert(MessageTable).values({ id: "m", session_id: "s", data: {} })
        yield* db.insert(PartTable).values({ id: "p", message_id: "m", session_id: "s", data: {} })
        const account = { id: "acc", email: "", url: "", access_token: "", refresh_token: "" }
        yield* db.insert(AccountTable).values(account)
        yield* db.insert(AccountStateTable).values({ id: 1, active_account_id: "acc", active_org_id: "org" })

        yield* db.delete(ProjectTable)
        yield* db.delete(AccountTable)
        assert.deepStrictEqual(yield* db.select().from(PartTable), [])
        const state = { id: 1, active_account_id: null, active_org_id: "org" }
        assert.deepStrictEqual(yield* db.select().from(AccountStateTable), [state])
      }),
    ),
  )
})
