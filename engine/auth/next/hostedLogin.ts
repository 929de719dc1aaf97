/** People log in to the hosted service with a code, and use what their organisation offers. */
import { Effect, Schema } from "effect"
import { type Answer, askProvider, expiryOf, refused, tokensIn } from "../../foundation/login/askProvider.ts"
import { LoginError } from "../../foundation/login/LoginError.ts"
import { pollDeviceCode, type Progress } from "../../foundation/login/pollDeviceCode.ts"
import { conceal } from "../../foundation/log/secrets.ts"
import type * as Credential from "../../provider/next/Credential.ts"
import * as Integration from "../../provider/next/Integration.ts"
import { client_id, deviceGrant, pageOf } from "../account/deviceLogin.ts"
import { Org } from "../account/records.ts"
import { isAt } from "../authorizedFetch.ts"
import type { LoginSettings } from "../LoginSettings.ts"

export const integrationID = Integration.ID.make("tessaret")
const methodID = Integration.MethodID.make("device")

const { Array, fromJsonString, String, Struct } = Schema

const Device = Struct({ device_code: String, user_code: String, verification_uri_complete: String })
const User = Struct({ id: String, email: String })

const textIn = (value: unknown) => (typeof value === "string" ? value : undefined)

export const serverOf = ({ metadata }: Credential.Value, { server }: LoginSettings["hosted"]): string =>
  textIn(metadata?.["server"]) ?? server

const progressOf = (answer: Answer): Effect.Effect<Progress<Answer>, LoginError> => {
  const { access_token, error } = answer.fields
  if (access_token) return Effect.succeed({ is: "done", login: answer })
  if (error === "authorization_pending") return Effect.succeed({ is: "pending" })
  if (error === "slow_down") return Effect.succeed({ is: "too fast" })
  const reason = textIn(error) ?? `the server answered with ${answer.status}`
  return Effect.fail(new LoginError({ message: `Device authorization failed: ${reason}` }))
}

const read = Effect.fnUntraced(function* <A>(url: string, token: string, schema: Schema.Codec<A, string>) {
  const answer = yield* askProvider(url, { headers: { authorization: `Bearer ${token}` } })
  if (!answer.ok) return yield* refused(`Request to ${new URL(url).pathname} failed`, answer)
  return yield* Schema.decodeEffect(schema)(answer.text)
})

const byName = (one: Org, other: Org) => one.name.localeCompare(other.name) || one.id.localeCompare(other.id)

const credentialOf = Effect.fnUntraced(function* (server: string, answer: Answer) {
  const tokens = yield* tokensIn(answer, "The token response")
  const { access_token: access, refresh_token: refresh = "" } = tokens
  const about = [
    read(`${server}/api/user`, access, fromJsonString(User)),
    read(`${server}/api/orgs`, access, fromJsonString(Array(Org))),
  ] as const
  const [{ id: accountID, email }, orgs] = yield* Effect.all(about, { concurrency: 2 })
  const [org] = orgs.toSorted(byName)
  const metadata = { server, accountID, email, ...(org && { orgID: org.id, orgName: org.name }) }
  return { type: "oauth", methodID, access, refresh, expires: expiryOf(tokens), metadata } satisfies Credential.OAuth
})

export const hostedLogin = (settings: LoginSettings["hosted"]): Integration.Login => ({
  integrationID,
  method: { id: methodID, type: "oauth", label: "Tessaret account" },
  authorize: Effect.fnUntraced(function* () {
    const { server } = settings
    const answer = yield* askProvider(`${server}/auth/device/code`, { json: { client_id } })
    if (!answer.ok) return yield* refused("The login can't begin", answer)
    const { device_code, user_code, verification_uri_complete } = yield* Schema.decodeUnknownEffect(Device)(
      answer.fields,
    )
    conceal(device_code)
    const json = { grant_type: deviceGrant, device_code, client_id }
    const ask = Effect.flatMap(askProvider(`${server}/auth/device/token`, { json }), progressOf)
    return {
      mode: "auto",
      url: pageOf(server, verification_uri_complete),
      instructions: `Enter code: ${user_code}`,
      callback: Effect.flatMap(pollDeviceCode(answer.fields, ask), (granted) => credentialOf(server, granted)),
    }
  }),
  refresh: Effect.fnUntraced(function* (login) {
    const json = { grant_type: "refresh_token", refresh_token: login.refresh, client_id }
    const answer = yield* askProvider(`${serverOf(login, settings)}/auth/device/token`, { json })
    if (!answer.ok) return yield* refused("Token refresh failed", answer)
    const tokens = yield* tokensIn(answer, "The token response")
    const { access_token: access, refresh_token: refresh = login.refresh } = tokens
    return { ...login, access, refresh, expires: expiryOf(tokens) }
  }),
  /** An organisation can name any address for its models. */
  destination: (login, url) => {
    const address = url === undefined ? undefined : URL.parse(url)
    const own = [serverOf(login, settings), settings.models].filter((server) => server !== "")
    return address && own.some((server) => isAt(address, server)) ? {} : undefined
  },
  label: ({ metadata }) => textIn(metadata?.["orgName"]),
})
