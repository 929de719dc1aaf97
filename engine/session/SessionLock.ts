/** Several engines can have one database open, but only one of them at a time works on a session. */
import { Effect, type Scope } from "effect"
import { randomBytes } from "node:crypto"
import { existsSync, readdirSync, rmSync, writeFileSync } from "node:fs"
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
  /**
   * Stops all others that work on the session or wait for it, and returns when they have ended, or hang. Who asks stops its own work
   * meanwhile, or one of them would take that over.
   */
  readonly askToStop: (id: SessionID) => Effect.Effect<void>
  /** Lets others stop what goes on in the scope. It comes before `hold`, so that they find the session free afterwards. */
  readonly heedStops: (id: SessionID, stop: Effect.Effect<void>) => Effect.Effect<void, never, Scope.Scope>
}

const interval = 250

/** Whoever asks for a stop waits ten seconds for an engine that hangs. */
const patience = 40

const remove = (path: string) => {
  try {
    rmSync(path, { force: true })
  } catch {
    // Another engine has it open, and removes it.
  }
}

export const make = Effect.fnUntraced(function* (db: QueryBuilder) {
  const main = yield* db.get<{ readonly file: string }>("SELECT file FROM pragma_database_list WHERE name = 'main'")
  const scope = yield* Effect.scope
  const placeOf = (name: string) => join(`${main?.file}-sessions`, name)
  const requestOf = (work: string) => placeOf(`${work}.stop`)
  const own = new Set<string>()

  const take = Effect.fnUntraced(function* (name: string) {
    // Nobody else sees a database in memory.
    if (!main?.file) return true
    // Two engines at once are rare. A folder that can't be written would end all work for everybody.
    return yield* Effect.catchDefect(ProcessLock.tryHold(placeOf(name)), (cause) =>
      Effect.as(Effect.logWarning("Other engines can't see who works on a session", cause), true),
    )
  })
  const tryHold = (id: SessionID) => take(Hash.fast(id))
  const hold = Effect.fnUntraced(function* (id: SessionID) {
    if (yield* tryHold(id)) return true
    do yield* Effect.sleep(interval)
    while (!(yield* tryHold(id)))
    return false
  })

  /** Each work has a lock of its own: a request can't reach what follows it, and a killed engine keeps nobody waiting. */
  const heedStops = Effect.fnUntraced(function* (id: SessionID, stop: Effect.Effect<void>) {
    if (!main?.file) return
    const work = `${Hash.fast(id)}.${randomBytes(8).toString("hex")}`
    own.add(work)
    const forget = Effect.sync(() => {
      own.delete(work)
      remove(requestOf(work))
      remove(placeOf(work))
    })
    yield* Effect.addFinalizer(() => forget)
    yield* take(work)
    const asked = Effect.gen(function* () {
      while (!existsSync(requestOf(work))) yield* Effect.sleep(interval)
    })
    // The stop ends this scope, and has to go on then.
    yield* Effect.forkScoped(Effect.andThen(asked, Effect.forkIn(stop, scope)))
  })
  const end = Effect.fnUntraced(function* (work: string) {
    writeFileSync(requestOf(work), "")
    for (let looks = 0; looks < patience; looks++) {
      if (yield* Effect.scoped(ProcessLock.tryHold(placeOf(work))))
        return [placeOf(work), requestOf(work)].forEach(remove)
      yield* Effect.sleep(interval)
    }
    yield* Effect.logWarning("An engine hangs, and ends its work on a session when it goes on", { work })
  })
  const askToStop = Effect.fnUntraced(function* (id: SessionID) {
    if (!main?.file || !existsSync(placeOf(""))) return
    const isWork = new RegExp(`^${Hash.fast(id)}\\.\\w+$`)
    const others = readdirSync(placeOf("")).filter((name) => isWork.test(name) && !own.has(name))
    yield* Effect.forEach(others, end, { concurrency: "unbounded", discard: true })
  })
  return {
    tryHold,
    hold,
    heedStops,
    // Whoever asked may go away.
    askToStop: (id) => Effect.interruptible(Effect.ignoreCause(askToStop(id), { log: true })),
  } satisfies SessionLock
}, Effect.orDie)
