/** Brings a database to the present schema when it is opened. */
import { Effect, Semaphore } from "effect"
import type { SqlError } from "effect/sql/SqlError"
import { sql } from "./drizzle.ts"
import type { Migration } from "./Migration.ts"
import { migrations } from "./migrations.ts"
import type { QueryBuilder } from "./QueryBuilder.ts"
import { schema_gen } from "./schema_gen.ts"

const createRecord = "CREATE TABLE IF NOT EXISTS migration (id TEXT PRIMARY KEY, time_completed INTEGER NOT NULL)"

const record = (tx: QueryBuilder, { id }: Migration) =>
  tx.run(sql`INSERT INTO migration (id, time_completed) VALUES (${id}, ${Date.now()})`)

const tableNames = (db: QueryBuilder) =>
  Effect.map(
    db.values("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'"),
    (rows) => new Set(rows.flat()),
  )

const recorded = (db: QueryBuilder) => Effect.map(db.values("SELECT id FROM migration"), (rows) => new Set(rows.flat()))

/** Earlier builds kept their record in another table. */
const importOlderRecord = Effect.fnUntraced(function* (db: QueryBuilder) {
  if ((yield* recorded(db)).size > 0 || !(yield* tableNames(db)).has("__drizzle_migrations")) return
  yield* db.run(
    sql`INSERT OR IGNORE INTO migration SELECT name, ${Date.now()} FROM __drizzle_migrations WHERE name IS NOT NULL`,
  )
})

/** Applies the migrations that aren't recorded yet, each with its record in a transaction of its own. */
export const applyOnly = Effect.fn("DatabaseMigration.applyOnly")(function* (
  db: QueryBuilder,
  migrations: ReadonlyArray<Migration>,
) {
  yield* db.run(createRecord)
  yield* importOlderRecord(db)
  const done = yield* recorded(db)
  for (const migration of migrations) {
    if (done.has(migration.id)) continue
    yield* db.transaction(
      Effect.fnUntraced(function* (tx) {
        // Another engine may have opened the same file and taken this step meanwhile.
        if ((yield* recorded(tx)).has(migration.id)) return
        yield* migration.up(tx)
        yield* record(tx, migration)
      }),
      { behavior: "immediate" },
    )
  }
})

/** Gives an empty database all its tables at once, and records every migration as done. */
const createSchema = Effect.fnUntraced(function* (tx: QueryBuilder) {
  const names = yield* tableNames(tx)
  if (names.has("session")) return
  if (names.size > 0) return yield* Effect.die(new Error("Database is not empty and has no session table"))
  yield* schema_gen.up(tx)
  yield* tx.run(createRecord)
  for (const migration of migrations) yield* record(tx, migration)
})

const lock = Semaphore.makeUnsafe(1)

export const apply: (db: QueryBuilder) => Effect.Effect<void, SqlError> = Effect.fn("DatabaseMigration.apply")(
  function* (db) {
    if (!(yield* tableNames(db)).has("session")) yield* db.transaction(createSchema, { behavior: "immediate" })
    yield* applyOnly(db, migrations)
  },
  lock.withPermit,
)
