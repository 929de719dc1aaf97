import { Effect } from "effect"
import type { SqlError } from "effect/sql/SqlError"
import type { QueryBuilder } from "./QueryBuilder.ts"

/** One step of the schema. Databases remember the ids of the steps they took, so an id never changes. */
export interface Migration {
  readonly id: string
  readonly up: (tx: QueryBuilder) => Effect.Effect<void, SqlError>
}

/** Runs statements one after the other. */
export const inOrder =
  (...statements: ReadonlyArray<string>): Migration["up"] =>
  (tx) =>
    Effect.forEach(statements, (statement) => tx.run(statement), { discard: true })
