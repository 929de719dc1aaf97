import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import * as FetchHttpClient from "effect/http/FetchHttpClient"
import * as HttpClient from "effect/http/HttpClient"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { withTransientReadRetry } from "./withTransientReadRetry.ts"

/** Answers that it is busy twice, then that all is well. */
const busyServer = Effect.acquireRelease(
  Effect.promise(async () => {
    const methods: Array<string | undefined> = []
    const server = createServer((request, response) => {
      response.statusCode = methods.push(request.method) % 3 === 0 ? 200 : 503
      response.end()
    })
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve))
    return { methods, server, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
  }),
  ({ server }) => Effect.sync(() => server.close()),
)

it.live("repeats a read that failed for a passing reason, but no write", () =>
  Effect.gen(function* () {
    const { methods, url } = yield* busyServer
    const client = withTransientReadRetry(yield* HttpClient.HttpClient)
    assert.strictEqual((yield* client.get(url)).status, 200)
    assert.strictEqual((yield* client.post(url)).status, 503)
    assert.deepStrictEqual(methods, ["GET", "GET", "GET", "POST"])
  }).pipe(Effect.provide(FetchHttpClient.layer)),
)
