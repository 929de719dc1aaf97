/** Requests to the servers that log people in. */
import { Effect, Schema } from "effect"
import { errorMessage } from "../error/errorFormat.ts"
import { InstallationVersion } from "../environment/InstallationVersion.ts"
import { conceal } from "../log/secrets.ts"
import { withLargestMessage } from "../network/largestMessage.ts"
import { providerFetch } from "../network/providerFetch.ts"
import { readObject } from "../network/readObject.ts"
import { LoginError } from "./LoginError.ts"

export interface Answer {
  readonly status: number
  readonly ok: boolean
  readonly text: string
  /** The fields of the JSON text. None when it is something else. */
  readonly fields: Readonly<Record<string, unknown>>
}

export interface Question {
  readonly form?: Readonly<Record<string, string>>
  readonly json?: object
  readonly headers?: Readonly<Record<string, string>>
  /** In milliseconds. */
  readonly patience?: number
}

export const userAgent = `tessaret/${InstallationVersion}`

/** In bytes. A list of models is the longest. */
const longestAnswer = 16 * 1024 * 1024

const hostOf = (url: string) => URL.parse(url)?.host ?? url

/** Without a form or JSON it only reads. */
export const askProvider = (
  url: string,
  { form, json, headers, patience = 20_000 }: Question = {},
): Effect.Effect<Answer, LoginError> =>
  Effect.tryPromise({
    try: async (signal) => {
      const response = await providerFetch(url, {
        signal: AbortSignal.any([signal, AbortSignal.timeout(patience)]),
        headers: {
          accept: "application/json",
          "user-agent": userAgent,
          ...(json && { "content-type": "application/json" }),
          ...headers,
        },
        ...(form && { method: "POST", body: new URLSearchParams(form) }),
        ...(json && { method: "POST", body: JSON.stringify(json) }),
      })
      const text = await withLargestMessage(response, longestAnswer).text()
      return { status: response.status, ok: response.ok, text, fields: { ...readObject(text) } }
    },
    catch: (error) =>
      new LoginError({ message: `Could not reach ${hostOf(url)}: ${errorMessage(error)}`, isUnreachable: true }),
  })

const longestDetail = 500

/** Tells which request was refused, and what the provider says to that. */
export const refused = (what: string, { status, text }: Answer, detail = text): LoginError =>
  new LoginError({ message: `${what} (${status})${detail && `: ${detail.slice(0, longestDetail)}`}` })

const Tokens = Schema.Struct({
  access_token: Schema.NonEmptyString,
  refresh_token: Schema.optional(Schema.String),
  id_token: Schema.optional(Schema.String),
  expires_in: Schema.optional(Schema.Finite),
})
export type Tokens = typeof Tokens.Type

const decode = Schema.decodeUnknownEffect(Tokens)

/** In milliseconds since 1970. */
export const expiryOf = ({ expires_in }: Tokens, usualSeconds = 3600): number =>
  Math.round(Date.now() + (expires_in ?? usualSeconds) * 1000)

/** `answer` names one that holds no token. */
export const tokensIn = ({ fields }: Answer, answer: string): Effect.Effect<Tokens, LoginError> =>
  decode(fields).pipe(
    Effect.tap(({ access_token, refresh_token, id_token }) =>
      Effect.sync(() => [access_token, refresh_token, id_token].forEach(conceal)),
    ),
    Effect.mapError(() => new LoginError({ message: `${answer} did not include access_token` })),
  )
