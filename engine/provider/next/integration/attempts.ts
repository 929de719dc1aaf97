/**
 * Logins that the user has begun and perhaps won't finish. An attempt lives in memory, for ten minutes, and its end can be
 * asked for a minute longer. Whatever it opened is closed with it.
 */
import { Cause, Clock, Effect, Exit, Fiber, Scope } from "effect"
import { errorMessage } from "../../../foundation/error/errorFormat.ts"
import type * as Credential from "../Credential.ts"
import { askForTokens, askLogin } from "./askLogin.ts"
import type { Authorization, Login } from "./integrationDraft.ts"
import { AuthorizationError, CodeRequiredError } from "./integrationErrors.ts"
import { Attempt, AttemptID, type AttemptStatus, type Inputs } from "./records.ts"

const attemptLifetime = 600_000
const terminalRetention = 60_000
/**
 * Expiry is noticed only by a scrub, so up to about 30 seconds late. If the loop starts at 0 and
 * an attempt is created at 10,000, it expires at 610,000, is marked near 630,000 and goes at the
 * first scrub from 690,000 on.
 */
const scrubInterval = 30_000

type Time = Attempt["time"]

interface Pending {
  readonly status: "pending"
  readonly login: Login
  readonly authorization: Authorization
  readonly label: string | undefined
  readonly scope: Scope.Closeable
  readonly time: Time
  /** Somebody is bringing it to its end. */
  isCompleting: boolean
  /** From then on it neither expires nor can be cancelled. */
  isSettled: boolean
}

/**
 * Replaces the `Pending` entry under the same id, and so lets go of its login and scope.
 * `removeAt` is for the scrub alone.
 */
type Ended = Exclude<AttemptStatus, { readonly status: "pending" }> & { readonly removeAt: number }

export interface Granted {
  readonly login: Login
  readonly tokens: Credential.OAuth
  readonly label: string | undefined
}

interface Start {
  readonly inputs: Inputs
  readonly label?: string | undefined
}

const tooLate = () => new AuthorizationError({ cause: new Error("The login took too long. Please start it again.") })

/**
 * Picks the fields one by one, so that `removeAt`, the login and the scope don't reach a client.
 */
const statusOf = (entry: Pending | Ended): AttemptStatus => {
  const { status, time } = entry
  return status === "failed" ? { status, message: entry.message, time } : { status, time }
}

/** `store` keeps what was granted. */
export const makeAttempts = Effect.fnUntraced(function* (store: (granted: Granted) => Effect.Effect<void>) {
  // The scope of whoever calls `makeAttempts`. Attempt scopes are forked from it, so closing it
  // also ends the logins still under way.
  const service = yield* Effect.scope
  // An attempt is open only as long as its own `Pending` object stands here. Whoever ends it
  // replaces or deletes that object, and `settle` compares by identity to find out.
  const attempts = new Map<AttemptID, Pending | Ended>()

  // An unknown id is a defect and no typed error. `cancel` reads the map itself, since there an
  // unknown id is no trouble.
  const get = (id: AttemptID) =>
    Effect.suspend(() => {
      const entry = attempts.get(id)
      return entry ? Effect.succeed(entry) : Effect.die(new Error(`OAuth attempt not found: ${id}`))
    })

  /** Nobody waits for it: the task that ends an attempt may run in its scope. */
  const closeSoon = ({ scope }: Pending) => Effect.forkIn(Scope.close(scope, Exit.void), service)

  const end = (id: AttemptID, outcome: Exit.Exit<unknown, unknown>, { time }: Pending) =>
    Effect.map(Clock.currentTimeMillis, (now) => {
      // The minute counts from the end of the attempt, not from its `expires`.
      const removeAt = now + terminalRetention
      const ended: Ended = Exit.isSuccess(outcome)
        ? { status: "complete", time, removeAt }
        : { status: "failed", message: errorMessage(Cause.squash(outcome.cause)), time, removeAt }
      attempts.set(id, ended)
    })

  /** Who hears of a complete login finds its connection. */
  const settle = Effect.fnUntraced(function* (
    id: AttemptID,
    entry: Pending,
    outcome: Exit.Exit<Credential.OAuth, AuthorizationError>,
  ) {
    // Nothing yields between this check and the next line, so of two callers only one can get past
    // it.
    if (attempts.get(id) !== entry || entry.isSettled) return yield* tooLate()
    entry.isSettled = true
    const { login, label } = entry
    // An exit is itself an effect: a failed one skips `store`. Catching the result as an exit lets
    // the steps below run after a failure too.
    const stored = yield* Effect.exit(Effect.flatMap(outcome, (tokens) => store({ login, tokens, label })))
    // Only after `store`, or a client could read "complete" before the connection exists.
    yield* end(id, stored, entry)
    yield* closeSoon(entry)
    return yield* stored
  }, Effect.uninterruptible)

  /** Goes on when the caller hangs up: what was granted can't be granted again. */
  const finish = (id: AttemptID, entry: Pending, callback: () => Effect.Effect<Credential.OAuth, unknown>) =>
    askForTokens(callback).pipe(
      Effect.exit,
      Effect.flatMap((outcome) => settle(id, entry, outcome)),
      Effect.forkIn(entry.scope),
    )

  const scrub = Effect.gen(function* () {
    const now = yield* Clock.currentTimeMillis
    for (const [id, entry] of attempts) {
      if (entry.status !== "pending") {
        if (entry.removeAt <= now) attempts.delete(id)
      } else if (entry.time.expires <= now && !entry.isSettled) {
        // Replaced before its scope closes, so that a callback that still returns is turned away
        // by `settle`.
        attempts.set(id, { status: "expired", time: entry.time, removeAt: now + terminalRetention })
        yield* closeSoon(entry)
      }
    }
  })

  let isScrubbing = false
  /** Rests while there are no attempts: most folders never see one. */
  const keepScrubbing = Effect.gen(function* () {
    if (isScrubbing) return
    // One loop serves all attempts; later starts find the flag set and return.
    isScrubbing = true
    while (attempts.size > 0) {
      yield* Effect.sleep(scrubInterval)
      yield* scrub
    }
    // Follows the last look at `size` without a yield, so no attempt can slip in between and be
    // left without a loop.
    isScrubbing = false
  })

  const start = Effect.fnUntraced(function* (login: Login, { inputs, label }: Start) {
    // The whole of `start` is uninterruptible, so this scope ends up either closed or in the map.
    // Only `authorize` can be interrupted, and then `onError` closes the scope.
    const scope = yield* Scope.fork(service)
    const authorization = yield* askLogin(() => login.authorize(inputs)).pipe(
      Scope.provide(scope),
      Effect.interruptible,
      Effect.onError((cause) => Scope.close(scope, Exit.failCause(cause))),
    )
    // Read after `authorize`, so the time a plugin needs to prepare the login isn't taken from the
    // user's ten minutes.
    const created = yield* Clock.currentTimeMillis
    const time = { created, expires: created + attemptLifetime }
    const attemptID = AttemptID.create()
    const entry: Pending = {
      status: "pending",
      login,
      authorization,
      label,
      scope,
      time,
      isCompleting: authorization.mode === "auto",
      isSettled: false,
    }
    // Has to come before `finish`: `settle` refuses an entry that it doesn't find here.
    attempts.set(attemptID, entry)
    yield* Effect.forkIn(keepScrubbing, service)
    // Yields only the forked task and doesn't wait for the login. Clients follow it through
    // `status`.
    if (authorization.mode === "auto") yield* finish(attemptID, entry, () => authorization.callback)
    const { url, instructions, mode } = authorization
    return new Attempt({ attemptID, url, instructions, mode, time })
  }, Effect.uninterruptible)

  const complete = Effect.fnUntraced(function* (attemptID: AttemptID, code: string | undefined) {
    const entry = yield* get(attemptID)
    // No error for an attempt that has ended, however it went; `status` tells that.
    if (entry.status !== "pending") return
    const { authorization } = entry
    // Comes before `isCompleting` is set, so the attempt stays open and the user can still bring a
    // code.
    if (authorization.mode === "code" && code === undefined) return yield* new CodeRequiredError({ attemptID })
    if (authorization.mode === "auto" || code === undefined || entry.isCompleting)
      return yield* Effect.die(new Error(`OAuth attempt already completing: ${attemptID}`))
    // Never reset: a failed exchange ends the attempt, and the user has to start a new one.
    entry.isCompleting = true
    const exchange = finish(attemptID, entry, () => authorization.callback(code))
    // `Fiber.await` gives the exit as a value, which lets an interruption be told from a refusal.
    const outcome = yield* Effect.flatMap(exchange, Fiber.await)
    // Its scope was closed in the meantime.
    if (Exit.isFailure(outcome) && Cause.hasInterruptsOnly(outcome.cause)) return yield* tooLate()
    return yield* outcome
  })

  return {
    start,
    complete,
    status: (id: AttemptID) => Effect.map(get(id), statusOf),
    /** An attempt that has ended is left alone. */
    cancel: (id: AttemptID) =>
      Effect.suspend(() => {
        const entry = attempts.get(id)
        if (entry?.status !== "pending" || entry.isSettled) return Effect.void
        // Deleted first, for the same reason as in `scrub`. From then on `status` doesn't know the
        // id. Unlike `closeSoon`, the caller waits until the scope is closed.
        attempts.delete(id)
        return Scope.close(entry.scope, Exit.void)
      }),
  }
})
