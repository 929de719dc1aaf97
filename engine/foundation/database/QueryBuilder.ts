/**
 * The database as services use it. A typed query is an effect, which gives a list of rows:
 *
 *     const [project] = yield* db.select().from(ProjectTable).where(eq(ProjectTable.id, id))
 *     yield* db.update(ProjectTable).set({ name }).where(eq(ProjectTable.id, id))
 */
import { Effect, Effectable } from "effect"
import * as SqlClient from "effect/sql/SqlClient"
import type { SqlError } from "effect/sql/SqlError"
import type { BaseSQLiteDatabase as TypedQueries, SelectedFieldsOrdered } from "drizzle-orm/sqlite-core"
import type { Query, SQLWrapper } from "drizzle-orm/sql"
import * as drizzle from "./drizzle.ts"
import type * as SqliteNode from "./SqliteNode.ts"

declare module "drizzle-orm/query-promise" {
  interface QueryPromise<T> extends Effect.Effect<T, SqlError> {}
}

type Row = Readonly<Record<string, unknown>>
type Statement = SQLWrapper | string
type Parameters = ReadonlyArray<unknown>

export interface TransactionOptions {
  /** An immediate transaction locks the database for writing at its start, a deferred one when it first writes. */
  readonly behavior?: "deferred" | "immediate"
}

export interface QueryBuilder extends Pick<
  TypedQueries<"async", void>,
  "select" | "selectDistinct" | "insert" | "update" | "delete" | "with" | "$with"
> {
  /**
   * Statements without types: one statement as text with a `?` for each parameter, or as a fragment that brings its
   * parameters along (`sql\`…\``). A text costs a fifth of a typed query.
   */
  readonly run: (statement: Statement, parameters?: Parameters) => Effect.Effect<void, SqlError>
  readonly all: <A = Row>(statement: Statement, parameters?: Parameters) => Effect.Effect<ReadonlyArray<A>, SqlError>
  readonly get: <A = Row>(statement: Statement, parameters?: Parameters) => Effect.Effect<A | undefined, SqlError>
  readonly values: (
    statement: Statement,
    parameters?: Parameters,
  ) => Effect.Effect<ReadonlyArray<ReadonlyArray<unknown>>, SqlError>
  /**
   * Commits what the body wrote when it succeeds and takes all of it back when it fails. Everything that the body does
   * with the database belongs to the transaction, also through the outer handle. Inside another transaction it is a
   * savepoint.
   */
  readonly transaction: <A, E, R>(
    body: (tx: QueryBuilder) => Effect.Effect<A, E, R>,
    options?: TransactionOptions,
  ) => Effect.Effect<A, E | SqlError, R>
}

/** A typed query on its way to the connection. The builder notes the joins after it has made it. */
interface PreparedQuery {
  joinsNotNullableMap?: drizzle.Joins
  readonly result: () => Effect.Effect<unknown, SqlError>
}

/** Typed queries would be promises. These members make them effects, as the declaration above says. */
const asEffect = Object.getOwnPropertyDescriptors(
  Effectable.Prototype({
    label: "Query",
    evaluate(this: Effect.Effect<unknown, SqlError> & { readonly _prepare: () => PreparedQuery }) {
      return this._prepare().result()
    },
  }),
)
for (const query of drizzle.queries) Object.defineProperties(query.prototype, asEffect)

const sessionOver = (client: SqliteNode.Interface) => ({
  prepareOneTimeQuery: ({ sql, params }: Query, fields?: SelectedFieldsOrdered): PreparedQuery => ({
    result() {
      if (!fields) return Effect.asVoid(client.execute(sql, params))
      const read = (values: ReadonlyArray<unknown>) => drizzle.mapResultRow(fields, values, this.joinsNotNullableMap)
      return Effect.map(client.executeValues(sql, params), (rows) => rows.map(read))
    },
  }),
})

const begin = { deferred: "BEGIN", immediate: "BEGIN IMMEDIATE" }

export const make = (client: SqliteNode.Interface): QueryBuilder => {
  const dialect = new drizzle.SQLiteAsyncDialect()
  const typed = new drizzle.BaseSQLiteDatabase<"async", void>("async", dialect, sessionOver(client) as never, undefined)
  const compile = (statement: Statement, parameters: Parameters = []): Query =>
    typeof statement === "string" ? { sql: statement, params: [...parameters] } : dialect.sqlToQuery(statement.getSQL())
  const all: QueryBuilder["all"] = (statement, parameters) => {
    const { sql, params } = compile(statement, parameters)
    return client.execute(sql, params) as never
  }
  const db: QueryBuilder = Object.assign(typed, {
    run: (statement, parameters) => Effect.asVoid(all(statement, parameters)),
    all,
    get: (statement, parameters) => Effect.map(all(statement, parameters), ([row]) => row as never),
    values: (statement, parameters) => {
      const { sql, params } = compile(statement, parameters)
      return client.executeValues(sql, params)
    },
    transaction: (body, { behavior = "deferred" } = {}) =>
      client
        .withTransaction(Effect.suspend(() => body(db)))
        .pipe(Effect.provideService(SqlClient.BeginTransaction, begin[behavior])),
  } satisfies Pick<QueryBuilder, "run" | "all" | "get" | "values" | "transaction">)
  return db
}
