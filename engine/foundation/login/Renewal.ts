/**
 * Renews logins, each once, whoever asks: many providers take the token for it a single time, and log the person out who
 * sends it again. So all requests, directories and processes come here.
 *
 *     const login = yield* renewal.fresh(stored, margin)
 */
import { Clock, Context, Deferred, Effect, Layer, Schedule } from "effect"
import * as EffectFlock from "../lock/EffectFlock.ts"
import { makeGlobalNode } from "../service/Node.ts"
import { LoginError } from "./LoginError.ts"

interface Login {
  readonly access: string
  /** In milliseconds since 1970. */
  readonly expires: number
}

/** Where a login lies, and how its provider renews it. */
export interface StoredLogin<A extends Login, E> {
  /** The same in all processes. */
  readonly name: string
  readonly read: Effect.Effect<A | undefined, E>
  /** Nothing happens when `old` isn't there any more. */
  readonly replace: (old: A, login: A) => Effect.Effect<void, E>
  readonly renew: (login: A) => Effect.Effect<A, E>
}

type Failure = LoginError | EffectFlock.LockTimeoutError | EffectFlock.LockCompromisedError

export interface Interface {
  /** The login as it is stored, renewed if it ends within `margin` milliseconds. */
  readonly fresh: <A extends Login, E>(
    stored: StoredLogin<A, E>,
    margin: number,
  ) => Effect.Effect<A | undefined, E | Failure>
  /** The login that follows `old`, which its provider doesn't take any more. */
  readonly successor: <A extends Login, E>(
    stored: StoredLogin<A, E>,
    old: A,
  ) => Effect.Effect<A | undefined, E | Failure>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Renewal") {}

/** All who need the login wait for its provider. */
const patience = "30 seconds"

/** The old tokens are worth nothing by then. A full disk or a database that somebody else holds may pass. */
const untilStored = { schedule: Schedule.spaced("1 second"), times: 20 }

const noAnswer = new LoginError({ message: "The provider doesn't answer.", isUnreachable: true })

interface Unsaved {
  readonly inPlaceOf: string
  readonly login: Login
}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const locks = yield* EffectFlock.Service
    const running = new Map<string, Deferred.Deferred<any, any>>()
    /**
     * Logins without a place of their own, such as those that the engine's host has handed over. They serve as long as the
     * engine runs.
     */
    const unsaved = new Map<string, Unsaved>()

    const latestOf = <A extends Login>(name: string, found: A | undefined): A | undefined => {
      const kept = unsaved.get(name)
      return kept && kept.inPlaceOf === found?.access ? (kept.login as A) : found
    }

    /** Gives what counts from now on: the person may have logged out meanwhile, or in to another account. */
    const keep = Effect.fnUntraced(function* <A extends Login, E>(stored: StoredLogin<A, E>, old: A, login: A) {
      const { name, read, replace } = stored
      const store = Effect.flatMap(read, (found) => (found?.access === old.access ? replace(old, login) : Effect.void))
      yield* Effect.retry(Effect.sandbox(store), untilStored).pipe(
        Effect.catch((cause) => Effect.logError("a renewed login can't be stored", { login: name, cause })),
      )
      const found = yield* Effect.orElseSucceed(read, () => old)
      if (found?.access === old.access) unsaved.set(name, { inPlaceOf: old.access, login })
      else unsaved.delete(name)
      return latestOf(name, found)
    })

    const renewOnce = <A extends Login, E>(stored: StoredLogin<A, E>, old: A) =>
      Effect.gen(function* () {
        const found = yield* stored.read
        const present = latestOf(stored.name, found)
        if (!found || present?.access !== old.access) return present
        // Where nothing can be stored just now, this fails: the new tokens would be lost, and the old ones worth nothing.
        yield* stored.replace(found, found)
        const login = yield* stored
          .renew(present)
          .pipe(Effect.timeoutOrElse({ duration: patience, orElse: () => Effect.fail(noAnswer) }))
        return yield* keep(stored, found, login)
      }).pipe(locks.brief.withLock(`login:${stored.name}`))

    /** Runs to its end even if nobody waits any more: an answer of the provider must not get lost. */
    const successor: Interface["successor"] = <A extends Login, E>(stored: StoredLogin<A, E>, old: A) =>
      Effect.uninterruptibleMask((restore) =>
        Effect.gen(function* () {
          const key = `${stored.name} ${old.access}`
          const present = running.get(key)
          if (present) return yield* restore(Deferred.await(present))
          const outcome = Deferred.makeUnsafe<A | undefined, E | Failure>()
          running.set(key, outcome)
          const settle = Effect.onExit(restore(renewOnce(stored, old)), (exit) => {
            running.delete(key)
            return Deferred.done(outcome, exit)
          })
          yield* Effect.forkDetach(settle)
          return yield* restore(Deferred.await(outcome))
        }),
      )

    return Service.of({
      successor,
      fresh: (stored, margin) =>
        Effect.gen(function* () {
          const login = latestOf(stored.name, yield* stored.read)
          const isOld = login && (!login.access || login.expires <= (yield* Clock.currentTimeMillis) + margin)
          return isOld ? yield* successor(stored, login) : login
        }),
    })
  }),
)

export const node = makeGlobalNode({ service: Service, layer, deps: [EffectFlock.node] })
