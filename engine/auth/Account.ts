/**
 * Signs the engine in to accounts of the hosted service, and speaks to it for them:
 *
 *     const login = yield* accounts.login("https://console.example")
 *     const result = yield* accounts.poll(login) // again after `login.interval`, until the person is done
 */
import { Context, Duration, Effect, Layer, Schema } from "effect"
import * as HttpClient from "effect/http/HttpClient"
import { HttpClientError } from "effect/http/HttpClientError"
import * as HttpClientRequest from "effect/http/HttpClientRequest"
import * as HttpClientResponse from "effect/http/HttpClientResponse"
import { errorMessage } from "../foundation/error/errorFormat.ts"
import { conceal } from "../foundation/log/secrets.ts"
import * as Renewal from "../foundation/login/Renewal.ts"
import { httpClient } from "../foundation/service/LayerNodePlatform.ts"
import { makeGlobalNode } from "../foundation/service/Node.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import { withTransientReadRetry } from "../foundation/withTransientReadRetry.ts"
import * as AccountRepo from "./account/AccountRepo.ts"
import { client_id, deviceGrant, pageOf } from "./account/deviceLogin.ts"
import * as Records from "./account/records.ts"

export * from "./account/records.ts"

const { AccountRepoError, AccountServiceError, AccountTransportError } = Records

export type AccountError = Records.AccountServiceError | Records.AccountTransportError | Records.AccountRepoError

type Result<A> = Effect.Effect<A, AccountError>

interface WithOrgs {
  readonly account: Records.Info
  readonly orgs: ReadonlyArray<Records.Org>
}

/**
 * `active`, `list` and `use` come unchanged from the repository. The methods that speak to a
 * server for a stored account get their token through `accessTo`, which may renew it first.
 */
export interface Interface extends Pick<AccountRepo.Interface, "active" | "list" | "use"> {
  readonly login: (server: string) => Result<Records.Login>
  /** Asks once. After a success, the account is stored and active. */
  readonly poll: (login: Records.Login) => Result<Records.PollResult>
  /** One that still lasts for a while. Nothing for an account that nobody is signed in to. */
  readonly token: (accountID: string) => Result<Records.AccessToken | undefined>
  readonly orgs: (accountID: string) => Result<ReadonlyArray<Records.Org>>
  /** An account whose server doesn't answer has none. */
  readonly orgsByAccount: () => Result<ReadonlyArray<WithOrgs>>
  /**
   * Nothing if no account is active, if the active one has no organisation chosen, or if its
   * server no longer lists that organisation.
   */
  readonly activeOrg: () => Result<{ readonly account: Records.Info; readonly org: Records.Org } | undefined>
  /** The configuration that an organisation gives to its members. */
  readonly config: (accountID: string, orgID: string) => Result<object | undefined>
  /** Signs out. Another account takes the place of the active one. */
  readonly remove: (accountID: string) => Result<void>
}

/** The same service as in the configuration's room, which needs less of it. */
export class Service extends Context.Service<Service, Interface>()("@tessaret/Account") {}

/** In milliseconds. A token that ends sooner may not last for what it is needed for. */
const margin = 300_000

const { Finite, Literal, Record, String, Struct, Union } = Schema

/**
 * `expires_in` and `interval` are in seconds. `login` turns them into durations.
 */
const DeviceAnswer = Struct({
  device_code: Records.DeviceCode,
  user_code: Records.UserCode,
  verification_uri_complete: String,
  expires_in: Finite,
  interval: Finite,
})

/**
 * Shared by the first answer and by renewals, which aren't held to a `token_type`.
 */
const tokens = { access_token: Records.AccessToken, refresh_token: Records.RefreshToken, expires_in: Finite }

const TokenAnswer = Union([
  Struct({ ...tokens, token_type: Literal("Bearer") }),
  Struct({ error: String, error_description: String }),
])

const User = Struct({ id: Records.AccountID, email: String })

/**
 * The errors that have a result of their own. They are part of an ordinary sign-in, so `poll`
 * succeeds with them and doesn't fail.
 */
const unfinished: Readonly<Record<string, () => Records.PollResult>> = {
  authorization_pending: () => new Records.PollPending(),
  slow_down: () => new Records.PollSlow(),
  expired_token: () => new Records.PollExpired(),
  access_denied: () => new Records.PollDenied(),
}

const isOwn = (error: unknown): error is AccountError =>
  [AccountRepoError, AccountServiceError, AccountTransportError].some((known) => error instanceof known)

/** `message` tells what the hosted service was asked for in vain. */
const failWith =
  (message: string) =>
  (cause: unknown): AccountError => {
    // An error of this module's own kinds passes unchanged, so a later step can't hide what went
    // wrong first. `accessTo` depends on this, as a failed `renew` inside it has already been
    // through here.
    if (isOwn(cause)) return cause
    // Without any answer, as when the connection is refused, it is a transport error. An answer
    // that was refused or couldn't be read becomes a service error with the message.
    const isUnanswered = cause instanceof HttpClientError && cause.reason._tag === "TransportError"
    return isUnanswered ? AccountTransportError.of(cause.reason) : new AccountServiceError({ message, cause })
  }

const decodeWith =
  <S extends Schema.Constraint>(schema: S) =>
  (response: HttpClientResponse.HttpClientResponse) =>
    Effect.mapError(HttpClientResponse.schemaBodyJson(schema)(response), failWith("Failed to decode response"))

/**
 * In milliseconds since the epoch. `asked` is the time before the request went out, so the time
 * that the answer took shortens the token's life here and never stretches it. Asked at 1,000,000
 * with 3600 seconds, the token ends at 4,600,000.
 */
const expiryOf = (asked: number, seconds: number) => Math.round(asked + seconds * 1000)

/**
 * The server's address travels with the tokens, so that `renew` and the callers of `accessTo` know
 * where to send them without a second look at the stored row.
 */
interface AccountTokens {
  readonly access: string
  readonly refresh: string
  readonly expires: number
  readonly url: string
}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const repo = yield* AccountRepo.Service
    const renewal = yield* Renewal.Service
    const http = withTransientReadRetry(yield* HttpClient.HttpClient)

    const execute = (request: HttpClientRequest.HttpClientRequest) =>
      http.execute(HttpClientRequest.acceptJson(request)).pipe(
        // Headers and bodies hold secrets.
        Effect.provideService(HttpClient.TracerDisabledWhen, () => true),
        Effect.mapError(failWith("HTTP request failed")),
      )

    // Kept apart from `execute`, because two callers need to see a refusal: `poll` reads its body,
    // and `config` takes a 404 for an answer.
    const requireOk = (response: HttpClientResponse.HttpClientResponse) =>
      Effect.mapError(HttpClientResponse.filterStatusOk(response), failWith("HTTP request failed"))

    // `bodyJsonUnsafe` throws on a value that JSON can't hold. The bodies passed here are flat
    // objects of strings, and new ones should stay that plain.
    const post = (url: string, body: object) =>
      execute(HttpClientRequest.bodyJsonUnsafe(HttpClientRequest.post(url), body))

    const read = (url: string, token: string, headers = {}) =>
      execute(HttpClientRequest.bearerToken(HttpClientRequest.get(url, { headers }), token))

    const fetchOrgs = (server: string, token: string) =>
      read(`${server}/api/orgs`, token).pipe(
        Effect.flatMap(requireOk),
        Effect.flatMap(decodeWith(Schema.Array(Records.Org))),
      )

    const fetchUser = (server: string, token: string) =>
      read(`${server}/api/user`, token).pipe(Effect.flatMap(requireOk), Effect.flatMap(decodeWith(User)))

    // Trades the refresh token for a new pair. The answer brings a new refresh token as well, and
    // a server may refuse the old one from then on, so both have to be stored together. A refused
    // renewal fails, and nothing is replaced.
    const renew = Effect.fnUntraced(function* ({ refresh: refresh_token, url }: AccountTokens) {
      const asked = Date.now()
      const answer = yield* post(`${url}/auth/device/token`, { grant_type: "refresh_token", refresh_token, client_id })
      const renewed = yield* Effect.flatMap(requireOk(answer), decodeWith(Struct(tokens)))
      const { access_token: access, refresh_token: refresh, expires_in } = renewed
      return { access, refresh, expires: expiryOf(asked, expires_in), url }
    })

    // Gives nothing for an account that isn't stored. A row without an expiry gets 0, a time long
    // past.
    const tokensOf = (accountID: string) =>
      Effect.map(
        repo.getRow(accountID),
        (row) =>
          row && {
            access: row.access_token,
            refresh: row.refresh_token,
            expires: row.token_expiry ?? 0,
            url: row.url,
          },
      )

    // The way to the tokens of a stored account for all requests made on its behalf. It tells
    // `Renewal` how to read, renew and replace them, under a name that differs for each account,
    // and asks for a pair that lasts at least for `margin`. Callers shouldn't use `tokensOf`
    // directly, as its token may have ended.
    const accessTo = (accountID: string) => {
      const stored: Renewal.StoredLogin<AccountTokens, AccountError> = {
        name: `account:${accountID}`,
        read: tokensOf(accountID),
        // The address isn't stored again, since `renew` hands it back as it was.
        replace: (_, { access, refresh, expires }) =>
          repo.persistToken({ accountID, accessToken: access, refreshToken: refresh, expiry: expires }),
        renew,
      }
      return Effect.mapError(renewal.fresh(stored, margin), (error) => failWith(errorMessage(error))(error))
    }

    // An account that isn't signed in has an empty list and causes no error.
    const orgs = Effect.fn("Account.orgs")(function* (accountID: string) {
      const found = yield* accessTo(accountID)
      return found ? yield* fetchOrgs(found.url, found.access) : []
    })

    // Any failure of one account, a refused renewal included, counts as an empty list, so one
    // server can't spoil the answer for the others. A failure to list the accounts still fails the
    // whole call.
    const orgsByAccount = Effect.fn("Account.orgsByAccount")(function* () {
      const orgsOf = (account: Records.Info) =>
        Effect.map(
          Effect.orElseSucceed(orgs(account.id), () => []),
          (orgs) => ({ account, orgs }),
        )
      // Up to three accounts are asked at once. The results keep the order of the list whichever
      // server answers first, and `remove` picks from them in that order.
      return yield* Effect.forEach(yield* repo.list(), orgsOf, { concurrency: 3 })
    })

    return Service.of({
      active: repo.active,
      list: repo.list,
      use: repo.use,
      orgs,
      orgsByAccount,
      login: Effect.fn("Account.login")(function* (address) {
        // `normalizeServer` can throw on what a person typed. The failure then names the address
        // as it was given.
        const server = yield* Effect.try({
          try: () => Records.normalizeServer(address),
          catch: failWith(`${address} isn't the address of a server`),
        })
        const answer = yield* Effect.flatMap(post(`${server}/auth/device/code`, { client_id }), requireOk)
        const device = yield* decodeWith(DeviceAnswer)(answer)
        // Whoever holds the device code can collect the tokens, so it is concealed before it
        // leaves this method. The user code isn't, as the person has to see it.
        conceal(device.device_code)
        return {
          code: device.device_code,
          user: device.user_code,
          url: pageOf(server, device.verification_uri_complete),
          server,
          expiry: Duration.seconds(device.expires_in),
          interval: Duration.seconds(device.interval),
        }
      }),
      poll: Effect.fn("Account.poll")(function* ({ code, server }) {
        const asked = Date.now()
        const response = yield* post(`${server}/auth/device/token`, {
          grant_type: deviceGrant,
          device_code: code,
          client_id,
        })
        // The status isn't checked first, because an unfinished sign-in may come with one such as
        // 400 and the body tells the reason.
        const answer = yield* decodeWith(TokenAnswer)(response)
        if ("error" in answer) {
          const { error } = answer
          // The error comes from the server and may be any string. Without `hasOwn`, `constructor`
          // would find an inherited function and be called as if it were an entry of the table.
          return Object.hasOwn(unfinished, error) ? unfinished[error]!() : new Records.PollError({ cause: error })
        }
        const { access_token, refresh_token, expires_in } = answer
        for (const token of [access_token, refresh_token]) conceal(token)
        // Both answers are needed before anything is stored: the id comes from the user, and the
        // first organisation becomes the chosen one. If either request fails, no account is
        // stored. An empty list leaves `org` undefined, and the account is stored without one.
        const about = [fetchUser(server, access_token), fetchOrgs(server, access_token)] as const
        const [{ id, email }, [org]] = yield* Effect.all(about, { concurrency: 2 })
        yield* repo.persistAccount({
          id,
          email,
          url: server,
          accessToken: access_token,
          refreshToken: refresh_token,
          expiry: expiryOf(asked, expires_in),
          orgID: org?.id,
        })
        return new Records.PollSuccess({ email })
      }),
      token: Effect.fn("Account.token")(function* (accountID) {
        const found = yield* accessTo(accountID)
        return found && Records.AccessToken.make(found.access)
      }),
      activeOrg: Effect.fn("Account.activeOrg")(function* () {
        const account = yield* repo.active()
        // Spares the request when there is no organisation to look for.
        if (!account?.active_org_id) return undefined
        const org = (yield* orgs(account.id)).find(({ id }) => id === account.active_org_id)
        return org && { account, org }
      }),
      config: Effect.fn("Account.config")(function* (accountID, orgID) {
        const found = yield* accessTo(accountID)
        if (!found) return undefined
        const response = yield* read(`${found.url}/api/config`, found.access, { "x-org-id": orgID })
        // Has to come before the check of the status, which would turn a 404 into an error. Here
        // it means that the organisation has no configuration for this account.
        if (response.status === 404) return undefined
        const answer = yield* Effect.mapError(
          HttpClientResponse.filterStatusOk(response),
          failWith("Account service operation failed"),
        )
        return (yield* decodeWith(Struct({ config: Record(String, Schema.Unknown) }))(answer)).config
      }),
      remove: Effect.fn("Account.remove")(function* (accountID) {
        // Read before the removal, since afterwards nothing tells whether the removed account was
        // the active one.
        const active = yield* repo.active()
        yield* repo.remove(accountID)
        // Removing an account that wasn't active leaves the choice as it is, and no server is
        // asked.
        if (active?.id !== accountID) return
        // Accounts without organisations, or whose servers fail, are passed over. If none is left,
        // no account is put in the place of the removed one.
        const next = (yield* orgsByAccount()).find(({ orgs }) => orgs.length > 0)
        if (next) yield* repo.use(next.account.id, next.orgs[0]?.id)
      }),
    })
  }),
)

export const node = makeGlobalNode({ service: Service, layer, deps: [AccountRepo.node, Renewal.node, httpClient] })

export const use = serviceUse(Service)
