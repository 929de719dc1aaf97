/** Several engines can have one database open, but only one of them at a time works on a session. */
import { Effect, type Scope } from "effect"
import { join } from "node:path"
import type { QueryBuilder } from "../foundation/database/QueryBuilder.ts"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import * as Hash from "../foundation/lock/Hash.ts"
import * as ProcessLock from "../foundation/lock/ProcessLock.ts"

/** The session is free again with the scope, or when the engine ends. The results tell whether it was free before. */
export interface SessionLock {
  readonly tryHold: (id: SessionID) => Effect.Effect<boolean, never, Scope.Scope>
  /** Waits until the session can be had. */
  readonly hold: (id: SessionID) => Effect.Effect<boolean, never, Scope.Scope>
}

export const make = Effect.fnUntraced(function* (db: QueryBuilder) {
  const main = yield* db.get<{ readonly file: string }>("SELECT file FROM pragma_database_list WHERE name = 'main'")
  const tryHold: SessionLock["tryHold"] = (id) => {
    // Nobody else sees a database in memory.
    if (!main?.file) return Effect.succeed(true)
    // Two engines at once are rare. A folder that can't be written would end all work for everybody.
    return Effect.catchDefect(ProcessLock.tryHold(join(`${main.file}-sessions`, Hash.fast(id))), (cause) =>
      Effect.as(Effect.logWarning("Other engines can't see who works on a session", cause), true),
    )
  }
  const hold = Effect.fnUntraced(function* (id: SessionID) {
    if (yield* tryHold(id)) return true
    do yield* Effect.sleep(250)
    while (!(yield* tryHold(id)))
    return false
  })
  return { tryHold, hold } satisfies SessionLock
}, Effect.orDie)
