/** Asks a provider until the person has typed in the code that was shown to them. */
import { Clock, Effect } from "effect"
import { LoginError } from "./LoginError.ts"

/** What the provider says: here is the login, wait, or ask less often. */
export type Progress<A> =
  | { readonly is: "done"; readonly login: A }
  | { readonly is: "pending" }
  /** `interval` is the provider's own wish, in seconds. */
  | { readonly is: "too fast"; readonly interval?: unknown }

export interface DeviceCode {
  /** In seconds, as the provider gave them, if it did. */
  readonly interval?: unknown
  readonly expires_in?: unknown
}

/** In milliseconds. */
const pace = { usual: 5000, least: 1000, slowDown: 5000, longest: 15 * 60_000 }

/** Clocks differ a little, and a question that comes early counts as too fast. */
const margin = 3000

const millisecondsOf = (seconds: unknown, otherwise: number): number => {
  const number = Number(seconds)
  return number > 0 && Number.isFinite(number) ? number * 1000 : otherwise
}

export const pollDeviceCode = Effect.fnUntraced(function* <A>(
  { interval, expires_in }: DeviceCode,
  ask: Effect.Effect<Progress<A>, LoginError>,
  tooLate = "The login took too long",
) {
  const now = Clock.currentTimeMillis
  const deadline = (yield* now) + Math.min(millisecondsOf(expires_in, pace.longest), pace.longest)
  // The person may be on their way between two networks.
  const patiently = ask.pipe(
    Effect.catchIf(
      ({ isUnreachable }) => isUnreachable === true,
      () => Effect.succeed({ is: "pending" } as const),
    ),
  )
  let pause = Math.max(millisecondsOf(interval, pace.usual), pace.least)
  while ((yield* now) < deadline) {
    const progress = yield* patiently
    if (progress.is === "done") return progress.login
    if (progress.is === "too fast") pause = millisecondsOf(progress.interval, pause + pace.slowDown)
    yield* Effect.sleep(Math.min(pause + margin, Math.max(deadline - (yield* now), 0)))
  }
  return yield* new LoginError({ message: tooLate })
})
