import { assert, describe, it } from "@effect/vitest"
import { Cause, Effect, Exit } from "effect"
import type { SqlClient } from "effect/sql/SqlClient"
import { apply, applyOnly } from "./DatabaseMigration.ts"
import { inOrder } from "./Migration.ts"
import { migrations } from "./migrations.ts"
import * as QueryBuilder from "./QueryBuilder.ts"
import * as SqliteNode from "./SqliteNode.ts"

const emptyDatabase = Effect.map(SqliteNode.Client, QueryBuilder.make)

/** A database of its own for each effect. */
const inMemory = <A, E>(effect: Effect.Effect<A, E, SqlClient>) =>
  Effect.provide(effect, SqliteNode.layer({ filename: ":memory:" }))

/** A database that an earlier build left after its first `count` migrations. */
const databaseAfter = Effect.fnUntraced(function* (count: number) {
  const db = yield* emptyDatabase
  yield* applyOnly(db, migrations.slice(0, count))
  return db
})

/** Everything that defines the tables, except the order of columns, on which no statement relies. */
const schemaOf = Effect.fnUntraced(function* (db: QueryBuilder.QueryBuilder) {
  const columns = yield* db.values(
    `SELECT t.name, c.name, c.type, c."notnull", c.dflt_value, c.pk FROM sqlite_schema t, pragma_table_info(t.name) c
     WHERE t.type = 'table' AND t.name NOT LIKE 'sqlite_%' ORDER BY t.name, c.name`,
  )
  const references = yield* db.values(
    `SELECT t.name, k."from", k."table", k."to", k.on_delete FROM sqlite_schema t, pragma_foreign_key_list(t.name) k
     ORDER BY t.name, k."from"`,
  )
  const indexes = yield* db.values(
    `SELECT i.name, i.tbl_name, l."unique", l.partial, group_concat(c.name) FROM sqlite_schema i,
     pragma_index_list(i.tbl_name) l, pragma_index_info(i.name) c
     WHERE i.type = 'index' AND i.sql IS NOT NULL AND l.name = i.name GROUP BY i.name ORDER BY i.name`,
  )
  const named = yield* db.values("SELECT sql FROM sqlite_schema WHERE sql LIKE '%CONSTRAINT%'")
  const constraints = named.flatMap(([sql]) => String(sql).match(/(?<=CONSTRAINT `?)\w+/g)).toSorted()
  return { columns, references, indexes, constraints }
})

type Schema = Effect.Success<ReturnType<typeof schemaOf>>

/** Where a fresh schema says the same in other words than the migrations do. */
const asMigrated = ({ columns, constraints, ...schema }: Schema): Schema => ({
  ...schema,
  columns: columns.map((column) =>
    column[1] === "time_used"
      ? column.with(4, "0")
      : column[0] === "account_state" && column[1] === "id"
        ? column.with(3, 1)
        : column,
  ),
  constraints: constraints.filter((name) => name !== "fk_account_state_active_account_id_account_id_fk"),
})

const freshSchema = Effect.gen(function* () {
  const db = yield* emptyDatabase
  yield* apply(db)
  return yield* schemaOf(db)
}).pipe(inMemory)

const recorded = (db: QueryBuilder.QueryBuilder) =>
  Effect.map(db.values("SELECT id FROM migration ORDER BY rowid"), (rows) => rows.flat())

const ids = migrations.map(({ id }) => id)

const project = (id: string, worktree = `/${id}`, sandboxes = "[]") =>
  `INSERT INTO project (id, worktree, sandboxes, time_created, time_updated)
    VALUES ('${id}', '${worktree}', '${sandboxes}', 1, 1)`
const session = (id: string, directory = "/a") =>
  `INSERT INTO session (id, project_id, slug, directory, title, version, time_created, time_updated)
    VALUES ('${id}', 'a', 'slug', '${directory}', 'Title', '1', 1, 1)`

describe("opening a database", () => {
  it.effect("gives an empty one all tables at once", () =>
    Effect.gen(function* () {
      const db = yield* emptyDatabase
      yield* Effect.all([apply(db), apply(db)], { concurrency: "unbounded" })
      const { columns, indexes } = yield* schemaOf(db)
      assert.strictEqual(new Set(columns.map(([table]) => table)).size, 19 + 1)
      assert.strictEqual(indexes.length, 17)
      assert.deepStrictEqual(yield* recorded(db), ids)
    }).pipe(inMemory),
  )

  it.effect("brings one of any earlier build to the same schema, and keeps its sessions", () =>
    Effect.gen(function* () {
      const expected = asMigrated(yield* freshSchema)
      const upgrade = Effect.fnUntraced(function* (count: number) {
        const db = yield* databaseAfter(count)
        yield* Effect.forEach([project("a"), session("s")], (statement) => db.run(statement))
        yield* apply(db)
        assert.deepStrictEqual(yield* schemaOf(db), expected, `after ${ids[count - 1]}`)
        assert.deepStrictEqual(yield* recorded(db), ids)
        assert.deepStrictEqual(yield* db.values("SELECT id FROM session"), [["s"]])
      }, inMemory)
      yield* Effect.forEach(ids.keys().drop(1), upgrade)
    }),
  )

  it.effect("reads the record of older builds, unless there is a newer one", () =>
    Effect.gen(function* () {
      const opened = (...newer: ReadonlyArray<string>) =>
        Effect.gen(function* () {
          const db = yield* databaseAfter(20)
          yield* db.run("ALTER TABLE migration RENAME TO __drizzle_migrations")
          yield* db.run("ALTER TABLE __drizzle_migrations RENAME COLUMN id TO name")
          yield* db.run("INSERT INTO __drizzle_migrations VALUES (NULL, 1), ('from a branch', 1)")
          yield* applyOnly(db, [])
          yield* db.run("DELETE FROM migration")
          for (const id of newer) yield* db.run("INSERT INTO migration VALUES (?, 1)", [id])
          yield* apply(db)
          return yield* recorded(db)
        }).pipe(inMemory)
      assert.deepStrictEqual(yield* opened(), [...ids.slice(0, 20), "from a branch", ...ids.slice(20)])
      // Then the first migration is tried again, and finds its tables.
      assert.isTrue(Exit.isFailure(yield* Effect.exit(opened("something else"))))
    }),
  )

  it.effect("leaves one of another program alone", () =>
    Effect.gen(function* () {
      const db = yield* emptyDatabase
      yield* db.run("CREATE TABLE invoice (id text)")
      const exit = yield* Effect.exit(apply(db))
      assert.isTrue(Exit.isFailure(exit))
      assert.include(
        Exit.isFailure(exit) && String(Cause.squash(exit.cause)),
        "Database is not empty and has no session table",
      )
      assert.deepStrictEqual(yield* db.values("SELECT name FROM sqlite_schema"), [["invoice"]])
    }).pipe(inMemory),
  )

  it.effect("takes a migration back that fails, and tries it again the next time", () =>
    Effect.gen(function* () {
      const db = yield* emptyDatabase
      const step = (id: string, ...statements: ReadonlyArray<string>) => ({ id, up: inOrder(...statements) })
      const first = step("1", "CREATE TABLE a (id text)")
      const last = step("3", "CREATE TABLE c (id text)")
      const broken = step(
        "2",
        "CREATE TABLE b (id text)",
        "INSERT INTO b VALUES (1), (1)",
        "INSERT INTO missing VALUES (1)",
      )
      assert.isTrue(Exit.isFailure(yield* Effect.exit(applyOnly(db, [first, broken, last]))))
      assert.deepStrictEqual(yield* recorded(db), ["1"])
      yield* applyOnly(db, [first, step("2", "CREATE TABLE b (id text)"), last])
      assert.deepStrictEqual(yield* recorded(db), ["1", "2", "3"])
    }).pipe(inMemory),
  )
})

describe("a migration keeps what users stored:", () => {
  const windows = String.raw`C:\Users\me`
  const message = (id: string, data: unknown) =>
    `INSERT INTO message (id, session_id, data, time_created, time_updated)
      VALUES ('${id}', 's', '${JSON.stringify(data)}', 1, 1)`
  const tokens = { input: 5, output: 4, cache: { read: 3 } }

  it.effect.each([
    {
      what: "the organisation in use",
      before: "move_org_to_state",
      statements: [
        "INSERT INTO account VALUES ('acc', 'e', 'u', 'a', 'r', NULL, 'org', 1, 1)",
        "INSERT INTO account_state VALUES (1, 'acc'), (2, NULL)",
      ],
      question: "SELECT active_account_id, active_org_id FROM account_state ORDER BY id",
      answer: [
        ["acc", "org"],
        [null, null],
      ],
    },
    {
      what: "the icons that users chose",
      before: "add_icon_url_override",
      statements: [project("b"), "UPDATE project SET icon_url = 'icon' WHERE id = 'b'"],
      question: "SELECT icon_url_override FROM project ORDER BY id",
      answer: [[null], ["icon"]],
    },
    {
      what: "what sessions cost",
      before: "session_usage",
      statements: [
        session("t"),
        message("1", { role: "user", cost: 9 }),
        message("2", { role: "assistant", cost: 0.5, tokens }),
        message("3", { role: "assistant", cost: 0.25 }),
      ],
      question: `SELECT cost, tokens_input, tokens_output, tokens_reasoning, tokens_cache_read, tokens_cache_write
        FROM session ORDER BY id`,
      answer: [
        [0.75, 5, 4, 0, 3, 0],
        [0, 0, 0, 0, 0, 0],
      ],
    },
    {
      what: "where projects are, with forward slashes on Windows only",
      before: "normalize_storage_paths",
      statements: [
        project("b", windows, JSON.stringify([`${windows}\\x`])),
        project("c", String.raw`\\server\share`),
        project("d", String.raw`/odd\name`, JSON.stringify([String.raw`/odd\name`])),
      ],
      question: "SELECT worktree, sandboxes FROM project WHERE id > 'a' ORDER BY id",
      answer: [
        ["C:/Users/me", '["C:/Users/me/x"]'],
        ["//server/share", "[]"],
        [String.raw`/odd\name`, String.raw`["/odd\\name"]`],
      ],
    },
    {
      what: "where sessions are",
      before: "normalize_storage_paths",
      statements: [session("t", windows), String.raw`UPDATE session SET path = 'a\b'`],
      question: "SELECT directory, path FROM session ORDER BY id",
      answer: [
        ["/a", String.raw`a\b`],
        ["C:/Users/me", "a/b"],
      ],
    },
    {
      what: "the directories of a project",
      before: "project_dir_strategy",
      statements: ["INSERT INTO project_directory VALUES ('a', '/b', 'clone', 1)"],
      question: "SELECT directory, type, strategy FROM project_directory",
      answer: [["/b", "clone", null]],
    },
    {
      what: "sessions, but not their workspaces",
      before: "add_workspace_fields",
      statements: [
        "INSERT INTO workspace VALUES ('wrk', 'main', 'a', '{}')",
        "UPDATE session SET workspace_id = 'wrk'",
      ],
      question: "SELECT id, workspace_id, (SELECT count(*) FROM workspace) FROM session",
      answer: [["s", null, 0]],
    },
    {
      what: "sessions, but not the newer messages without a place",
      before: "session_message_projection_order",
      statements: ["INSERT INTO session_message VALUES ('msg', 's', 'user', 1, 1, '{}')"],
      question: "SELECT id, (SELECT count(*) FROM session_message) FROM session",
      answer: [["s", 0]],
    },
  ])("$what", ({ before, statements, question, answer }) =>
    Effect.gen(function* () {
      const db = yield* databaseAfter(ids.findIndex((id) => id.endsWith(before)))
      yield* Effect.forEach([project("a"), session("s"), ...statements], (statement) => db.run(statement))
      yield* apply(db)
      assert.deepStrictEqual(yield* db.values(question), answer)
    }).pipe(inMemory),
  )
})
