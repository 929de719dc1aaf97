/** Signs requests as AWS wants them signed. */
import { Config, Effect } from "effect"
import * as Headers from "effect/http/Headers"
import { conceal } from "../../foundation/log/secrets.ts"
import * as Auth from "../Auth.ts"
import { Authentication, LLMError } from "../LLMError.ts"
import { errorText } from "../ProviderShared.ts"

export interface Credentials {
  readonly accessKeyId: string
  readonly secretAccessKey: string
  readonly sessionToken?: string | undefined
  readonly region?: string | undefined
}

export interface SigningInput {
  readonly url: string
  readonly headers: Readonly<Record<string, string>>
  readonly body: string
  readonly credentials: Credentials
}

const unsigned = (error: unknown) =>
  new LLMError({
    module: "SigV4",
    method: "signRequest",
    reason: new Authentication({ message: `AWS request could not be signed: ${errorText(error)}`, kind: "unknown" }),
  })

export const signRequest = ({
  url,
  headers,
  body,
  credentials,
}: SigningInput): Effect.Effect<Headers.Headers, LLMError> =>
  Effect.tryPromise({
    try: async () => {
      const { AwsV4Signer } = await import("aws4fetch")
      const { sessionToken, region, ...keys } = credentials
      const signer = new AwsV4Signer({
        ...keys,
        method: "POST",
        service: "bedrock",
        url,
        headers,
        body,
        ...(sessionToken && { sessionToken }),
        ...(region && { region }),
      })
      const signed = await signer.sign()
      return Headers.fromInput(signed.headers)
    },
    catch: unsigned,
  })

const variable = (name: string) => Config.NonEmptyString(name)
const optional = (name: string) => Config.withDefault(variable(name), undefined)

const fromEnvironment: Effect.Effect<Credentials, Auth.MissingCredential> = Config.all({
  accessKeyId: variable("AWS_ACCESS_KEY_ID"),
  secretAccessKey: variable("AWS_SECRET_ACCESS_KEY"),
  sessionToken: optional("AWS_SESSION_TOKEN"),
}).pipe(
  Effect.mapError(() => {
    const message = "Missing credential: AWS_ACCESS_KEY_ID and AWS_SECRET_ACCESS_KEY, or an API key"
    return new Auth.MissingCredential({ message })
  }),
)

/** Without credentials, those of the environment. Without a region, that of the address. */
export const sigV4 = (credentials?: Credentials, region?: string): Auth.LLMAuth =>
  Auth.auth(
    Effect.fnUntraced(function* ({ url, headers, body }) {
      const known = credentials ?? (yield* fromEnvironment)
      conceal(known.secretAccessKey)
      if (known.sessionToken) conceal(known.sessionToken)
      return yield* signRequest({ url, headers, body, credentials: { ...known, region: region ?? known.region } })
    }),
  )
