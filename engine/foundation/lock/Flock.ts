/** Locks between engine processes, for code that runs outside effects. Inside, prefer `EffectFlock`. */
import { Effect, type Scope } from "effect"
import { mkdir } from "node:fs/promises"
import { setTimeout as sleep } from "node:timers/promises"
import * as LockDirectory from "./LockDirectory.ts"

export interface Options extends Partial<LockDirectory.Timings> {
  /** The directory that holds the locks, by default one in the engine's state directory. */
  readonly dir?: string
  /** Awaited before each wait for a busy lock. */
  readonly onWait?: (wait: Wait) => unknown
  readonly signal?: AbortSignal
}

export interface Wait {
  readonly key: string
  /** 1 for the first wait. */
  readonly attempt: number
  /** The coming wait in milliseconds, and the sum of those before it. */
  readonly delay: number
  readonly waited: number
}

export interface Lock extends AsyncDisposable {
  /** Fails when the lock was taken over in the meantime. */
  readonly release: () => Promise<void>
}

let state: string | undefined

/** Called once, when the engine knows its directories. */
export const setGlobal = (paths: { readonly state: string }): void => {
  state = paths.state
}

const defaultRoot = () => {
  if (state === undefined) throw new Error("Flock global not set")
  return LockDirectory.rootIn(state)
}

const refusals: Readonly<Record<LockDirectory.Loss["reason"], string>> = {
  "metadata missing": "Refusing to release: lock is compromised (metadata missing).",
  "metadata invalid": "Refusing to release: lock is compromised (metadata invalid).",
  "token mismatch": "Refusing to release: lock token mismatch (not the owner).",
}

const tokenOf = (meta: string): unknown => JSON.parse(meta)?.token

const hold = (held: LockDirectory.Held, staleMs: number): Lock => {
  const heartbeat = setInterval(() => LockDirectory.touch(held), LockDirectory.heartbeatPeriod(staleMs)).unref()
  const release = async () => {
    clearInterval(heartbeat)
    const loss = await LockDirectory.release(held, tokenOf)
    if (loss) throw new Error(refusals[loss.reason], { cause: loss.cause })
  }
  return { release, [Symbol.asyncDispose]: release }
}

const jittered = (delay: number) => {
  const spread = Math.floor(delay * 0.3)
  return Math.max(0, delay - spread + Math.floor(Math.random() * (2 * spread + 1)))
}

const pause = (delay: number, signal: AbortSignal | undefined) =>
  sleep(delay, undefined, signal && { signal }).catch(() => signal?.throwIfAborted())

export const acquire = async (key: string, options: Options = {}): Promise<Lock> => {
  const { staleMs, timeoutMs, baseDelayMs, maxDelayMs } = { ...LockDirectory.timings, ...options }
  const { signal } = options
  signal?.throwIfAborted()
  const root = options.dir ?? defaultRoot()
  await mkdir(root, { recursive: true })
  const directory = LockDirectory.directoryFor(root, key)
  const deadline = performance.now() + timeoutMs
  let nominal = baseDelayMs
  let waited = 0
  for (let attempt = 1; ; attempt++) {
    signal?.throwIfAborted()
    const held = await LockDirectory.tryAcquire(directory, staleMs)
    if (held instanceof LockDirectory.Compromised) throw held
    if (held) return hold(held, staleMs)
    if (performance.now() > deadline) throw new Error(`Timed out waiting for lock: ${key}`)
    const delay = jittered(nominal)
    await options.onWait?.({ key, attempt, delay, waited })
    await pause(delay, signal)
    waited += delay
    nominal = Math.min(maxDelayMs, Math.floor(nominal * LockDirectory.delayGrowth))
  }
}

export const withLock = async <A>(key: string, fn: () => A | Promise<A>, options?: Options): Promise<A> => {
  await using _ = await acquire(key, options)
  options?.signal?.throwIfAborted()
  return await fn()
}

/** Holds the lock until the scope closes. Interrupting the caller ends the wait. */
export const effect = Effect.fn("Flock.effect")(function* (
  key: string,
  options?: Omit<Options, "signal">,
): Effect.fn.Return<void, never, Scope.Scope> {
  yield* Effect.acquireRelease(
    interruptibleAcquire(key, options).pipe(Effect.withSpan("Flock.acquire", { attributes: { key } })),
    (lock) => Effect.promise(lock.release).pipe(Effect.withSpan("Flock.release")),
    { interruptible: true },
  )
})

/** A lock that arrives after the interruption is given back: nobody would release it otherwise. */
const interruptibleAcquire = (key: string, options: Options | undefined) =>
  Effect.callback<Lock>((resume) => {
    const abort = new AbortController()
    const pending = acquire(key, { ...options, signal: abort.signal })
    pending.then(
      (lock) => resume(Effect.succeed(lock)),
      (error) => resume(Effect.die(error)),
    )
    return Effect.promise(async () => {
      abort.abort()
      await pending.then(
        (lock) => lock.release(),
        () => {},
      )
    })
  })
