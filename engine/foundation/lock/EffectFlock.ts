/** Locks between engine processes: `yield* locks.withLock(install, "npm-install:" + directory)`. Not re-entrant. */
import { Context, Duration, Effect, Layer, Schedule, Schema, type Scope } from "effect"
import { dual } from "effect/Function"
import * as FSUtil from "../filesystem/FSUtil.ts"
import * as Global from "../environment/Global.ts"
import * as LockDirectory from "./LockDirectory.ts"
import { makeGlobalNode } from "../service/Node.ts"

/** The lock stayed busy for as long as we were ready to wait. */
export class LockTimeoutError extends Schema.TaggedError<LockTimeoutError>()("LockTimeoutError", {
  key: Schema.String,
}) {
  override get message() {
    return `Timed out waiting for lock: ${this.key}`
  }
}

/** Another process was in the lock that we had just taken, or the disk is full. */
export class LockCompromisedError extends Schema.TaggedError<LockCompromisedError>()("LockCompromisedError", {
  detail: Schema.String,
}) {
  override get message() {
    return this.detail
  }
}

/** The lock was taken over before it was released: its holder had not kept it. Always a defect. */
export class ReleaseError extends Schema.TaggedError<ReleaseError>()("ReleaseError", {
  detail: Schema.String,
  cause: Schema.optional(Schema.Defect()),
}) {
  override get message() {
    return this.detail
  }
}

/** One attempt found the lock busy. Never leaves the service. */
class NotAcquired extends Schema.TaggedError<NotAcquired>()("NotAcquired", {}) {}

type Failure = LockTimeoutError | LockCompromisedError

type WithLock = {
  (
    key: string,
    dir?: string,
  ): <A, E, R>(body: Effect.Effect<A, E, R>) => Effect.Effect<A, E | Failure, Exclude<R, Scope.Scope>>
  <A, E, R>(
    body: Effect.Effect<A, E, R>,
    key: string,
    dir?: string,
  ): Effect.Effect<A, E | Failure, Exclude<R, Scope.Scope>>
}

interface Locks {
  /** Holds the lock until the caller's scope closes. `dir` is another directory for the locks. */
  readonly acquire: (key: string, dir?: string) => Effect.Effect<void, Failure, Scope.Scope>
  /** Holds it while `body` runs, however that ends. */
  readonly withLock: WithLock
}

export interface Interface extends Locks {
  /**
   * For work of moments, such as writing a file. The next one waits for seconds, not for a minute, when a holder has died.
   * All holders of such a lock have to take it this way.
   */
  readonly brief: Locks
}

export class Service extends Context.Service<Service, Interface>()("EffectFlock") {}

const Meta = Schema.fromJsonString(
  Schema.Struct({ token: Schema.String, pid: Schema.Finite, hostname: Schema.String, createdAt: Schema.String }),
)

const tokenOf = (meta: string) => Schema.decodeSync(Meta)(meta).token

const untilTimeout = ({ baseDelayMs, maxDelayMs, timeoutMs }: LockDirectory.Timings) =>
  Schedule.exponential(baseDelayMs, LockDirectory.delayGrowth).pipe(
    Schedule.modifyDelay(({ duration }) => Effect.succeed(Duration.min(duration, Duration.millis(maxDelayMs)))),
    Schedule.jittered,
    Schedule.while(({ elapsed }) => elapsed < timeoutMs),
  )

const attempt = (key: string, directory: string, staleMs: number) =>
  Effect.gen(function* () {
    const held = yield* Effect.promise(() => LockDirectory.tryAcquire(directory, staleMs))
    if (held instanceof LockDirectory.Compromised) return yield* new LockCompromisedError({ detail: held.detail })
    return held ?? (yield* new NotAcquired())
  }).pipe(Effect.withSpan("EffectFlock.tryAcquire", { attributes: { key } }))

const release = (held: LockDirectory.Held) =>
  Effect.flatMap(
    Effect.promise(() => LockDirectory.release(held, tokenOf)),
    (loss) => (loss ? Effect.die(new ReleaseError({ detail: loss.reason, cause: loss.cause })) : Effect.void),
  )

const keepAlive = (held: LockDirectory.Held, staleMs: number) =>
  Effect.promise(() => LockDirectory.touch(held)).pipe(
    Effect.repeat(Schedule.spaced(LockDirectory.heartbeatPeriod(staleMs))),
  )

/** In milliseconds. */
const BRIEF = 5000

/** The service with other timings, such as a test's. */
export const layerOf = (timings: LockDirectory.Timings) =>
  Layer.effect(
    Service,
    Effect.gen(function* () {
      const { state } = yield* Global.Service
      const files = yield* FSUtil.Service

      const locksWith = (timings: LockDirectory.Timings): Locks => {
        const acquire = Effect.fn("EffectFlock.acquire")(function* (key: string, dir?: string) {
          const root = dir ?? LockDirectory.rootIn(state)
          // Whoever tidies up may remove it at any time.
          yield* Effect.orDie(files.ensureDir(root))
          const held = yield* Effect.acquireRelease(
            attempt(key, LockDirectory.directoryFor(root, key), timings.staleMs),
            release,
          ).pipe(
            Effect.retry({ schedule: untilTimeout(timings), while: (error) => error._tag === "NotAcquired" }),
            Effect.catchTag("NotAcquired", () => Effect.fail(new LockTimeoutError({ key }))),
          )
          yield* Effect.forkScoped(keepAlive(held, timings.staleMs))
        })

        const withLock: WithLock = dual(
          ([body]) => Effect.isEffect(body),
          <A, E, R>(body: Effect.Effect<A, E, R>, key: string, dir?: string) =>
            Effect.scoped(Effect.andThen(acquire(key, dir), body)),
        )

        return { acquire, withLock }
      }

      const brief = locksWith({ ...timings, staleMs: Math.min(timings.staleMs, BRIEF) })
      return Service.of({ ...locksWith(timings), brief })
    }),
  )

export const layer = layerOf(LockDirectory.timings)

export const node = makeGlobalNode({ service: Service, layer, deps: [Global.node, FSUtil.node] })
