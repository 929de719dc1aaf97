/** Several engines can have one database open, but only one of them at a time works on a session. */
import { Effect, type Scope } from "effect"
import { existsSync, rmSync, writeFileSync } from "node:fs"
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
  /** Asks the other engine that works on the session to stop, if there is one. */
  readonly askToStop: (id: SessionID) => Effect.Effect<void>
  /** Waits until another engine asks for that. For whoever holds the session. */
  readonly stopAsked: (id: SessionID) => Effect.Effect<void>
}

const interval = 250

export const make = Effect.fnUntraced(function* (db: QueryBuilder) {
  const main = yield* db.get<{ readonly file: string }>("SELECT file FROM pragma_database_list WHERE name = 'main'")
  const placeOf = (id: SessionID) => join(`${main?.file}-sessions`, Hash.fast(id))
  const requestOf = (id: SessionID) => `${placeOf(id)}.stop`
  const own = new Set<SessionID>()
  const tryHold: SessionLock["tryHold"] = Effect.fnUntraced(function* (id) {
    // Nobody else sees a database in memory.
    if (!main?.file) return true
    // Two engines at once are rare. A folder that can't be written would end all work for everybody.
    const isFree = yield* Effect.catchDefect(ProcessLock.tryHold(placeOf(id)), (cause) =>
      Effect.as(Effect.logWarning("Other engines can't see who works on a session", cause), true),
    )
    if (isFree)
      yield* Effect.acquireRelease(
        Effect.sync(() => own.add(id)),
        () => Effect.sync(() => own.delete(id)),
      )
    return isFree
  })
  const hold = Effect.fnUntraced(function* (id: SessionID) {
    if (yield* tryHold(id)) return true
    do yield* Effect.sleep(interval)
    while (!(yield* tryHold(id)))
    return false
  })
  const askToStop = Effect.fnUntraced(function* (id: SessionID) {
    if (!own.has(id) && !(yield* tryHold(id))) writeFileSync(requestOf(id), "")
  }, Effect.scoped)
  const stopAsked = Effect.fnUntraced(function* (id: SessionID) {
    if (!main?.file) return yield* Effect.never
    const request = requestOf(id)
    // One that came too late was meant for earlier work.
    rmSync(request, { force: true })
    while (!existsSync(request)) yield* Effect.sleep(interval)
    rmSync(request, { force: true })
  })
  return { tryHold, hold, askToStop, stopAsked } satisfies SessionLock
}, Effect.orDie)
