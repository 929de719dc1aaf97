/** The logins at servers, by the servers' names. All engines of the user share them. */
import { join } from "node:path"
import { Context, Effect, Layer, Option, Schema, Struct } from "effect"
import * as Global from "../../foundation/environment/Global.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { readIfPresent, replaceFile } from "../../foundation/filesystem/replaceFile.ts"
import * as EffectFlock from "../../foundation/lock/EffectFlock.ts"
import { conceal } from "../../foundation/log/secrets.ts"
import { recordIn } from "../../foundation/network/readObject.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"

const { Finite, String, optional } = Schema

/** The login server that gave it. No other one may see it. */
const issuer = optional(String)

/** Times are seconds since 1970. */
export const Tokens = Schema.Struct({
  accessToken: String,
  refreshToken: optional(String),
  expiresAt: optional(Finite),
  scope: optional(String),
  issuer,
})
export type Tokens = typeof Tokens.Type

/** How the engine is registered at a login server. */
export const ClientInfo = Schema.Struct({
  clientId: String,
  clientSecret: optional(String),
  clientIdIssuedAt: optional(Finite),
  /** 0 for never. */
  clientSecretExpiresAt: optional(Finite),
  issuer,
})
export type ClientInfo = typeof ClientInfo.Type

export const Entry = Schema.Struct({
  tokens: optional(Tokens),
  clientInfo: optional(ClientInfo),
  /** Of a login that isn't finished. */
  codeVerifier: optional(String),
  oauthState: optional(String),
  /** The server to which tokens and client belong. */
  serverUrl: optional(String),
})
export type Entry = typeof Entry.Type

type Entries = Readonly<Record<string, Entry>>

type Update<A> = (name: string, value: A, serverUrl?: string) => Effect.Effect<void>

export interface Interface {
  readonly all: () => Effect.Effect<Entries>
  readonly get: (name: string) => Effect.Effect<Entry | undefined>
  /** Nothing if the login was made at another address. */
  readonly getForUrl: (name: string, serverUrl: string) => Effect.Effect<Entry | undefined>
  readonly set: Update<Entry>
  readonly remove: (name: string) => Effect.Effect<void>
  readonly updateTokens: Update<Tokens>
  readonly updateClientInfo: Update<ClientInfo>
  readonly updateCodeVerifier: Update<string>
  readonly updateOAuthState: Update<string>
  readonly clearCodeVerifier: (name: string) => Effect.Effect<void>
  readonly clearOAuthState: (name: string) => Effect.Effect<void>
  readonly getOAuthState: (name: string) => Effect.Effect<string | undefined>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/McpAuth") {}

const ownerOnly = 0o600

const concealAll = ({ tokens, clientInfo, codeVerifier }: Entry) => {
  for (const secret of [tokens?.accessToken, tokens?.refreshToken, clientInfo?.clientSecret, codeVerifier])
    conceal(secret)
}

const decode = Schema.decodeUnknownOption(Entry)

interface Stored {
  readonly entries: Entries
  /** Something in the file makes no sense, and the next write would lose it. */
  readonly isDamaged: boolean
}

const parse = (text: string | undefined): Stored => {
  if (text === undefined) return { entries: {}, isDamaged: false }
  const record = recordIn(text)
  const content = Object.entries(record ?? {})
  const valid = content.flatMap(([name, value]) => Option.toArray(Option.map(decode(value), (entry) => [name, entry])))
  const isDamaged = !record || valid.length < content.length
  return { entries: Object.fromEntries(valid), isDamaged }
}

/** What was made at another address doesn't belong to this one. */
const belongingTo = (serverUrl: string | undefined, entry: Entry): Entry =>
  serverUrl === undefined || entry.serverUrl === undefined || entry.serverUrl === serverUrl
    ? entry
    : Struct.omit(entry, ["tokens", "clientInfo", "serverUrl"])

const entryOf = (entries: Entries, name: string) => (Object.hasOwn(entries, name) ? entries[name] : undefined)

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const files = yield* FSUtil.Service
    const locks = yield* EffectFlock.Service
    const file = join((yield* Global.Service).data, "mcp-auth.json")
    const withFiles = Effect.provideService(FSUtil.Service, files)
    const locked = locks.brief.withLock(`mcp-auth:${file}`)

    const read = readIfPresent(file).pipe(
      Effect.map((text) => ({ text, ...parse(text) })),
      Effect.tap(({ entries }) => Effect.sync(() => Object.values(entries).forEach(concealAll))),
      withFiles,
    )

    const mutate = (change: (entries: Entries) => Entries | undefined): Effect.Effect<void> =>
      Effect.gen(function* () {
        const { entries, isDamaged, text = "" } = yield* read
        const changed = change(entries)
        if (!changed) return
        if (isDamaged) yield* replaceFile(`${file}.damaged`, text, ownerOnly)
        yield* replaceFile(file, JSON.stringify(changed, null, 2), ownerOnly)
      }).pipe(withFiles, locked, Effect.orDie)

    const all = Effect.fn("McpAuth.all")(() =>
      locked(Effect.orElseSucceed(read, () => ({ entries: {} as Entries }))).pipe(
        Effect.map(({ entries }) => entries),
        Effect.orDie,
      ),
    )
    const get = Effect.fn("McpAuth.get")((name: string) => Effect.map(all(), (entries) => entryOf(entries, name)))

    const update = <Field extends Exclude<keyof Entry, "serverUrl">>(operation: string, field: Field) =>
      Effect.fn(`McpAuth.${operation}`)((name: string, value: Required<Entry>[Field], serverUrl?: string) =>
        mutate((entries) => {
          const kept = belongingTo(serverUrl, entryOf(entries, name) ?? {})
          const entry = { ...kept, [field]: value, ...(serverUrl !== undefined && { serverUrl }) }
          concealAll(entry)
          return { ...entries, [name]: entry }
        }),
      )

    const clear = (operation: string, field: "codeVerifier" | "oauthState") =>
      Effect.fn(`McpAuth.${operation}`)((name: string) =>
        mutate((entries) => {
          const entry = entryOf(entries, name)
          return entry && { ...entries, [name]: Struct.omit(entry, [field]) }
        }),
      )

    return Service.of({
      all,
      get,
      getForUrl: Effect.fn("McpAuth.getForUrl")((name, serverUrl) =>
        Effect.map(get(name), (entry) => (entry?.serverUrl === serverUrl ? entry : undefined)),
      ),
      set: Effect.fn("McpAuth.set")((name, entry, serverUrl) => {
        concealAll(entry)
        return mutate((entries) => ({
          ...entries,
          [name]: { ...entry, ...(serverUrl !== undefined && { serverUrl }) },
        }))
      }),
      remove: Effect.fn("McpAuth.remove")((name) => mutate((entries) => Struct.omit(entries, [name]))),
      updateTokens: update("updateTokens", "tokens"),
      updateClientInfo: update("updateClientInfo", "clientInfo"),
      updateCodeVerifier: update("updateCodeVerifier", "codeVerifier"),
      updateOAuthState: update("updateOAuthState", "oauthState"),
      clearCodeVerifier: clear("clearCodeVerifier", "codeVerifier"),
      clearOAuthState: clear("clearOAuthState", "oauthState"),
      getOAuthState: Effect.fn("McpAuth.getOAuthState")((name) => Effect.map(get(name), (entry) => entry?.oauthState)),
    })
  }),
)

export const node = LayerNode.make({ service: Service, layer, deps: [FSUtil.node, EffectFlock.node, Global.node] })

export const use = serviceUse(Service)
