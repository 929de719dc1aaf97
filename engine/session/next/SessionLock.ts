/** Several engines can have one database open, but only one of them at a time works on a session. */
import { Effect, type Scope } from "effect"
import { join } from "node:path"
import type { QueryBuilder } from "../../foundation/database/QueryBuilder.ts"
import type { SessionID } from "../../foundation/identifier/SessionID.ts"
import * as Hash from "../../foundation/lock/Hash.ts"
import * as ProcessLock from "../../foundation/lock/ProcessLock.ts"

/** Whether the session could be had. It is free again with the scope, or when the engine ends. */
export type TryHold = (id: SessionID) => Effect.Effect<boolean, never, Scope.Scope>

export const make = Effect.fnUntraced(function* (db: QueryBuilder) {
  const main = yield* db.get<{ readonly file: string }>("SELECT file FROM pragma_database_list WHERE name = 'main'")
  // Nobody else sees a database in memory.
  const tryHold: TryHold = (id) =>
    main?.file ? ProcessLock.tryHold(join(`${main.file}-sessions`, Hash.fast(id))) : Effect.succeed(true)
  return tryHold
}, Effect.orDie)
