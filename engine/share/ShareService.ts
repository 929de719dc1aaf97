/** The requests to a share service: the one of the user's organisation, or the one that the configuration names. */
import { Context, Effect, Schema } from "effect"
import { HttpClient, HttpClientRequest, HttpClientResponse } from "effect/http"
import * as Account from "../config/Account.ts"
import * as Config from "../config/Config.ts"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import { conceal } from "../foundation/log/secrets.ts"
import type { ShareItem } from "./ShareItem.ts"

const { String } = Schema

export const ShareSchema = Schema.Struct({
  id: String,
  /** The public link. */
  url: String,
  /** Allows to change the share and to delete it. */
  secret: String,
})
export type ShareSchema = typeof ShareSchema.Type

/** There is nobody to share with. */
export class ShareError extends Schema.TaggedError<ShareError>()("ShareError", { message: String }) {}

const pathsOf = (resource: string) => ({
  create: `/api/${resource}`,
  of: ({ id }: ShareSchema) => `/api/${resource}/${encodeURIComponent(id)}`,
})

const legacyApi = pathsOf("share")
const consoleApi = pathsOf("shares")

export interface Target {
  readonly baseUrl: string
  readonly api: ReturnType<typeof pathsOf>
  readonly headers: Readonly<Record<string, string>>
}

/** A service, as it can be written down. An organisation's own asks who its member is. */
export const Host = Schema.Struct({
  url: String,
  member: Schema.optional(Schema.Struct({ account: String, organisation: String })),
})
export type Host = typeof Host.Type

const chosen = Effect.gen(function* () {
  const account = yield* (yield* Account.Service).active()
  if (account?.active_org_id) {
    return { url: account.url, member: { account: account.id, organisation: account.active_org_id } } satisfies Host
  }
  const { enterprise } = yield* Config.use.get()
  if (enterprise?.url) return { url: enterprise.url } satisfies Host
  return yield* new ShareError({
    message: "There is no service to share with: set enterprise.url in the configuration",
  })
})

const targetOf = Effect.fnUntraced(function* ({ url, member }: Host) {
  if (!member) return { baseUrl: url, api: legacyApi, headers: {} }
  const token = yield* (yield* Account.Service).token(member.account)
  if (!token) return yield* new ShareError({ message: "No active account token available for sharing" })
  conceal(token)
  const headers = { authorization: `Bearer ${token}`, "x-org-id": member.organisation }
  return { baseUrl: url, api: consoleApi, headers }
})

/** Chosen anew for each request: the user may have logged in or out. */
const target = Effect.flatMap(chosen, targetOf)

const send = Effect.fnUntraced(
  function* (method: "POST" | "DELETE", path: (api: Target["api"]) => string, body: object, host?: Host) {
    const { baseUrl, api, headers }: Target = yield* host ? targetOf(host) : target
    const url = `${baseUrl.replace(/\/+$/, "")}${path(api)}`
    const request = HttpClientRequest.make(method)(url, { headers })
    return yield* HttpClient.execute(HttpClientRequest.bodyJsonUnsafe(request, body))
  },
  // Headers and bodies hold secrets.
  Effect.provideService(HttpClient.TracerDisabledWhen, () => true),
)

const isGone = ({ status }: HttpClientResponse.HttpClientResponse) => status === 404 || status === 410

const services = [Account.Service, Config.Service, HttpClient.HttpClient] as const
type Needed = Context.Service.Identifier<(typeof services)[number]>

export const make = Effect.gen(function* () {
  const provide = Effect.provideContext(Context.pick(...services)(yield* Effect.context<Needed>()))
  return {
    /** The service that shares are created at now. */
    host: provide(chosen) as Effect.Effect<Host, Effect.Error<typeof chosen>>,
    target: provide(target) as Effect.Effect<Target, Effect.Error<typeof target>>,
    create: Effect.fnUntraced(function* (sessionID: SessionID) {
      const answer = yield* Effect.flatMap(
        send("POST", ({ create }) => create, { sessionID }),
        HttpClientResponse.filterStatusOk,
      )
      const share = yield* HttpClientResponse.schemaBodyJson(ShareSchema)(answer)
      conceal(share.secret)
      return share
    }, provide),
    /** Gives the status of the answer. */
    sync: (share: ShareSchema, data: ReadonlyArray<ShareItem>) =>
      send("POST", ({ of }) => `${of(share)}/sync`, { secret: share.secret, data }).pipe(
        Effect.map(({ status }) => status),
        provide,
      ),
    /** Does nothing when the service doesn't know the share any more: nobody can read it. */
    remove: (share: ShareSchema, host?: Host) =>
      send("DELETE", ({ of }) => of(share), { secret: share.secret }, host).pipe(
        Effect.filterOrElse(isGone, HttpClientResponse.filterStatusOk),
        Effect.asVoid,
        provide,
      ),
  }
})

export type ShareService = Effect.Success<typeof make>
