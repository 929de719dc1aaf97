/** The one user whom the server knows, from the environment of its start. Without a password everybody may call. */
import { createHash, timingSafeEqual } from "node:crypto"
import { Config, Option, Redacted } from "effect"
import { Flag } from "../../foundation/environment/Flag.ts"

export interface Settings {
  readonly username: string
  readonly password: Redacted.Redacted | undefined
}

export interface Credential {
  readonly username: string
  readonly password: Redacted.Redacted
}

const defaultUsername = "tessaret"

/** Read once for each listener. */
export const settings: Config.Config<Settings> = Config.all({
  username: Config.String("TESSARET_SERVER_USERNAME").pipe(Config.withDefault(defaultUsername)),
  password: Config.option(Config.Redacted("TESSARET_SERVER_PASSWORD")).pipe(Config.map(Option.getOrUndefined)),
})

export const required = ({ password }: Settings): boolean => password !== undefined && Redacted.value(password) !== ""

const digest = (text: string) => createHash("sha256").update(text).digest()

/** Takes as long for a password that is nearly right as for any other. */
const equal = (one: string, other: string) => timingSafeEqual(digest(one), digest(other))

export const authorized = (credential: Credential, { username, password }: Settings): boolean =>
  password !== undefined &&
  credential.username === username &&
  equal(Redacted.value(credential.password), Redacted.value(password))

export interface HeaderInput {
  readonly username?: string | undefined
  readonly password?: string | undefined
}

/** The value of an `authorization` header, by default with the credentials of this process. */
export const header = ({ username, password }: HeaderInput = {}): string | undefined => {
  const secret = password || Flag.TESSARET_SERVER_PASSWORD
  const name = username || Flag.TESSARET_SERVER_USERNAME || defaultUsername
  return secret ? `Basic ${Buffer.from(`${name}:${secret}`).toString("base64")}` : undefined
}

export const headers = (credentials?: HeaderInput): { readonly Authorization: string } | undefined => {
  const value = header(credentials)
  return value === undefined ? undefined : { Authorization: value }
}
