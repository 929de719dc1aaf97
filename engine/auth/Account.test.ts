/*
 * Runs the account service against a small HTTP server on the local machine, which plays the
 * hosted service with its device login, renewals, user, organisations and configuration. The tests
 * steer that server through the mutable `service` object that it shares with them: they queue
 * answers, set the lifetime of tokens and read whether a login was ended. The database lasts for
 * the whole group, so accounts of one test are still stored in the next, and a test that counts
 * them clears the list first.
 */
import { assert, describe, layer } from "@effect/vitest"
import { Effect } from "effect"
import { createServer, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { json } from "node:stream/consumers"
import { engineServices } from "../app/testing/engineServices.ts"
import * as Configured from "../config/Account.ts"
import * as Account from "./Account.ts"
import * as AccountRepo from "./account/AccountRepo.ts"

type Body = Readonly<Record<string, string>>

/** A hosted service with one person. It renews each login once, and ends one that comes back a second time. */
const openService = (changes: { readonly orgs?: ReadonlyArray<object>; readonly page?: string } = {}) =>
  Effect.acquireRelease(
    Effect.promise(async () => {
      // `turn` numbers the one valid pair of tokens: `access-1` with `refresh-1`, then `access-2`
      // with `refresh-2` after a renewal. `answers` holds the errors for coming polls, in order.
      const service = { turn: 1, isLoggedOut: false, lifetime: 3600, answers: [] as Array<string>, url: "" }
      const { orgs = [{ id: "org-1", name: "One" }], page = "/device?code=AB" } = changes
      const tokens = () => ({
        access_token: `access-${service.turn}`,
        refresh_token: `refresh-${service.turn}`,
        token_type: "Bearer",
        expires_in: service.lifetime,
      })
      const answerToken = ({ grant_type, refresh_token }: Body, answer: (status: number, body: object) => void) => {
        // A renewal leaves the queue alone. A poll takes the next error from it, and once the
        // queue is empty the sign-in succeeds.
        const error = grant_type === "refresh_token" ? undefined : service.answers.shift()
        if (error) return answer(400, { error, error_description: "" })
        if (grant_type !== "refresh_token") return answer(200, tokens())
        // The flag stays set: after `refresh-1` comes back in turn 2, even `refresh-2` is refused.
        service.isLoggedOut ||= refresh_token !== `refresh-${service.turn}`
        if (service.isLoggedOut) return answer(400, { error: "invalid_grant" })
        service.turn++
        return answer(200, tokens())
      }
      const server = createServer(async (request, response: ServerResponse) => {
        const answer = (status: number, body: object) => void response.writeHead(status).end(JSON.stringify(body))
        if (request.url === "/base/auth/device/token") return answerToken((await json(request)) as Body, answer)
        if (request.url === "/base/auth/device/code")
          return answer(200, {
            device_code: "code",
            user_code: "AB",
            verification_uri_complete: page,
            expires_in: 600,
            interval: 5,
          })
        // The two login routes above are open, as nobody has a token yet. From here on, a request
        // needs the access token of the current turn.
        if (request.headers.authorization !== `Bearer access-${service.turn}`) return answer(401, {})
        if (request.url === "/base/api/user")
          return answer(200, { id: `person of ${service.url}`, email: "a@b.example" })
        if (request.url === "/base/api/orgs") return answer(200, orgs)
        const organisation = request.headers["x-org-id"]
        return organisation === "org-1" ? answer(200, { config: { share: "manual" } }) : answer(404, {})
      })
      // Port 0 lets the system pick a free one, so that several servers can run side by side. The
      // address can be read only once the server listens.
      await new Promise<void>((resolve) => void server.listen(0, "127.0.0.1", resolve))
      service.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/base`
      // `closeAllConnections` returns undefined, so `??` goes on to `close`. Connections that are
      // still open could otherwise keep the server from ending.
      return { service, close: () => server.closeAllConnections() ?? server.close() }
    }),
    ({ close }) => Effect.sync(close),
  ).pipe(Effect.map(({ service }) => service))

const signIn = (url: string) => Effect.flatMap(Account.use.login(url), Account.use.poll)

layer(engineServices([Account.node, AccountRepo.node, Configured.node]), { excludeTestServices: true })(
  "the hosted account",
  (it) => {
    describe("a sign-in", () => {
      it.effect("waits for the person, and gives the configuration's loader its organisation", () =>
        Effect.gen(function* () {
          const service = yield* openService()
          // The last error is the name of a property that plain objects inherit. It has to end as
          // a `PollError` like any unknown one.
          service.answers.push("authorization_pending", "slow_down", "expired_token", "access_denied", "constructor")
          const login = yield* Account.use.login(`${service.url}/?from=mail#top`)
          assert.deepInclude(login as object, { url: `${service.url}/device?code=AB`, server: service.url, user: "AB" })
          const results: Array<string> = []
          // Five turns use up the queued errors, and the sixth gets the tokens.
          for (let turn = 0; turn < 6; turn++) results.push((yield* Account.use.poll(login))._tag)
          const unfinished = ["PollPending", "PollSlow", "PollExpired", "PollDenied", "PollError"]
          assert.deepStrictEqual(results, [...unfinished, "PollSuccess"])

          const configured = yield* Configured.Service
          const active = yield* configured.active()
          assert.deepInclude(active, { url: service.url, active_org_id: "org-1" })
          assert.deepStrictEqual(yield* configured.config(active!.id, "org-1"), { share: "manual" })
          assert.isUndefined(yield* configured.config(active!.id, "another"))
          assert.strictEqual((yield* Account.use.activeOrg())?.org.name, "One")
        }),
      )

      it.effect("lasts, however many ask for its token at once", () =>
        Effect.gen(function* () {
          const service = yield* openService()
          // 300 seconds leave no more than the margin of the service, so the first use has to
          // renew. The longer lifetime set after the sign-in lets the renewed token last.
          service.lifetime = 300
          yield* signIn(service.url)
          const { id } = (yield* Account.use.active())!
          service.lifetime = 3600
          const all = Array.from({ length: 8 }, () => Account.use.token(id))
          const tokens = yield* Effect.all(all, { concurrency: "unbounded" })
          // Eight callers share one renewal. A second one would give `access-3`, or end the login
          // if it came with the old refresh token.
          assert.deepStrictEqual([...new Set<string | undefined>(tokens)], ["access-2"])
          assert.isFalse(service.isLoggedOut)
          assert.isUndefined(yield* Account.use.token("nobody"))
        }),
      )

      it.effect("leads to the page that the server names, wherever it lies", () =>
        Effect.gen(function* () {
          const page = "https://login.example/device"
          // One page is a whole address on another host, the other a relative path that belongs
          // under the server's own address.
          const [elsewhere, within] = [yield* openService({ page }), yield* openService({ page: "device" })]
          assert.strictEqual((yield* Account.use.login(elsewhere.url)).url, page)
          assert.strictEqual((yield* Account.use.login(within.url)).url, `${within.url}/device`)
        }),
      )
    })

    it.effect("after a sign-out, another account with an organisation is the active one", () =>
      Effect.gen(function* () {
        for (const { id } of yield* Account.use.list()) yield* AccountRepo.use.remove(id)
        const [one, without, last] = [yield* openService(), yield* openService({ orgs: [] }), yield* openService()]
        // The latest sign-in is the active one, so removing it forces a choice between an account
        // with an organisation and one without.
        for (const { url } of [without, one, last]) yield* signIn(url)
        const idOf = ({ url }: typeof one) => `person of ${url}`
        yield* Account.use.remove(idOf(last))
        assert.deepInclude((yield* Account.use.active()) as object, { id: idOf(one), active_org_id: "org-1" })
        yield* Account.use.remove(idOf(one))
        assert.isUndefined(yield* Account.use.active())
        // The account without an organisation is still signed in, but it isn't made active.
        assert.lengthOf(yield* Account.use.list(), 1)
      }),
    )

    it.effect("a server that can't be reached or refuses is told apart", () =>
      Effect.gen(function* () {
        const unreachable = yield* Effect.flip(Account.use.login("http://127.0.0.1:9"))
        assert.strictEqual(unreachable._tag, "AccountTransportError")
        assert.include(unreachable.message, "Could not reach POST http://127.0.0.1:9/auth/device/code.")
        const { url } = yield* openService()
        // This path matches no login route, and without a bearer token the server answers 401.
        const refusal = yield* Effect.flip(Account.use.login(`${url}/elsewhere`))
        assert.deepInclude(refusal, { _tag: "AccountServiceError", message: "HTTP request failed" })
      }),
    )
  },
)
