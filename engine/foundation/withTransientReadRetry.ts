import { Effect, Schedule } from "effect"
import * as HttpClient from "effect/http/HttpClient"

const reads = new Set(["GET", "HEAD"])

const patience = Schedule.exponential("200 millis").pipe(
  Schedule.jittered,
  Schedule.while(HttpClient.retryAfterAtMost("10 seconds")),
)

/**
 * Repeats reads that fail for a passing reason, up to `times` times. Other requests aren't repeated: they may have done
 * their work before the answer was lost.
 */
export const withTransientReadRetry = <E, R>(client: HttpClient.HttpClient.With<E, R>, times = 3) => {
  const retrying = HttpClient.retryTransient(client, { times, schedule: patience })
  return HttpClient.makeWith<E, R, E, R>(
    Effect.flatMap((request) => (reads.has(request.method) ? retrying : client).postprocess(Effect.succeed(request))),
    client.preprocess,
  )
}
