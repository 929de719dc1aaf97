/** Configuration from servers: documents that an organisation publishes for the engines of its members. */
import { Effect, Predicate, Schema } from "effect"
import { HttpClient, type HttpClientError, HttpClientRequest } from "effect/http"
import type * as Auth from "../foundation/credential/Auth.ts"
import { errorMessage } from "../foundation/error/errorFormat.ts"
import { withTransientReadRetry } from "../foundation/withTransientReadRetry.ts"
import { RemoteAuthError } from "./ConfigErrorV1.ts"
import { loadText, type TextLayer, type Variables } from "./ConfigLayer.ts"
import { substitute } from "./ConfigVariable.ts"
import * as ConfigV1 from "./document/ConfigV1.ts"
import type { Layer } from "./MergedConfig.ts"
import { mergeConfig } from "./mergeConfig.ts"
import { waitFor } from "./Patience.ts"
import { schemaAddress } from "./schemaAddress.ts"

interface RemoteDocument {
  readonly url: string
  readonly headers?: Readonly<Record<string, string>> | undefined
  /** The address as it was written: in `url`, references to tokens are already replaced. */
  readonly shown: string
  /** Where the user logs in when the server answers with a page. */
  readonly login: string
}

const rootOf = (error: unknown): unknown => (error instanceof Error && error.cause ? rootOf(error.cause) : error)

/** Unlike the client's own message, this one doesn't quote the address. */
const reasonOf = ({ reason }: HttpClientError.HttpClientError): string => {
  if ("response" in reason) return `status ${reason.response.status}`
  return reason.cause ? errorMessage(rootOf(reason.cause)) : reason._tag
}

const failure = (step: string, shown: string, reason: string) =>
  new Error(`failed to ${step} remote config from ${shown}: ${reason}`)

const dieOf = <E>(step: string, shown: string, reason: (error: E) => string) =>
  Effect.catch((error: E) => Effect.die(failure(step, shown, reason(error))))

const isPage = (contentType: string, body: string) =>
  contentType.toLowerCase().includes("html") || /^\s*<(?:!doctype|html)/i.test(body)

/** Even a server that never answers fails the load: its rules must not vanish. */
const bounded = <A, R>(request: Effect.Effect<A, never, R>, { shown }: RemoteDocument) =>
  request.pipe(
    Effect.timeout("1 minute"),
    waitFor(shown),
    dieOf("fetch", shown, ({ message }) => message),
  )

/** Addresses and headers hold tokens, so these requests leave no trace. */
const withoutTrace = Effect.provideService(HttpClient.TracerDisabledWhen, () => true)

const fetchRemoteJson = Effect.fnUntraced(
  function* <S extends Schema.ConstraintDecoder<unknown>>({ url, headers, shown, login }: RemoteDocument, schema: S) {
    const client = (yield* HttpClient.HttpClient).pipe(HttpClient.filterStatusOk, withTransientReadRetry)
    yield* Effect.logDebug("fetching remote config", { url: shown })
    const request = HttpClientRequest.get(url, { accept: "application/json", ...(headers && { headers }) })
    const response = yield* client.execute(request).pipe(dieOf("fetch", shown, reasonOf))
    const body = yield* response.text.pipe(dieOf("read", shown, reasonOf))
    if (isPage(response.headers["content-type"] ?? "", body))
      return yield* Effect.die(new RemoteAuthError({ url: login, remote: shown }))
    return yield* Effect.try((): unknown => JSON.parse(body)).pipe(
      // The parser's own message would quote the document.
      dieOf("decode", shown, () => "not valid JSON"),
      Effect.flatMap(Schema.decodeUnknownEffect(schema)),
      dieOf("decode", shown, ({ message }) => message),
    )
  },
  bounded,
  withoutTrace,
)

interface Reference {
  readonly value: unknown
  readonly dir: string
  readonly source: string
  readonly env: Variables
}

/** The further document that a well-known one may name, with the references in its address and headers replaced. */
export const substituteWellKnownRemoteConfig = async ({ value, ...origin }: Reference) => {
  if (!Predicate.isObject(value) || !("url" in value) || typeof value.url !== "string") return undefined
  const fill = (text: string) => substitute({ type: "virtual", text, ...origin })
  const headers = "headers" in value && Predicate.isObject(value.headers) ? Object.entries(value.headers) : undefined
  const texts = headers?.filter((header): header is [string, string] => typeof header[1] === "string")
  return {
    url: await fill(value.url),
    headers:
      texts && Object.fromEntries(await Promise.all(texts.map(async ([name, text]) => [name, await fill(text)]))),
  }
}

/** A further document may wrap the configuration in a `config` of its own. */
const fetchFurtherConfig = Effect.fnUntraced(function* (reference: Reference, login: string) {
  const remote = yield* Effect.promise(() => substituteWellKnownRemoteConfig(reference))
  if (!remote) return {}
  const shown = (reference.value as { readonly url: string }).url
  const document = yield* fetchRemoteJson({ ...remote, shown, login }, Schema.Json)
  if (!Predicate.isObject(document)) return yield* Effect.die(failure("decode", shown, "expected object"))
  return "config" in document && Predicate.isObject(document.config) ? document.config : document
})

const fetchWellKnown = Effect.fnUntraced(function* (server: string, env: Variables) {
  const source = `${server}/.well-known/tessaret`
  const published = yield* fetchRemoteJson({ url: source, shown: source, login: server }, ConfigV1.WellKnown)
  const further = yield* fetchFurtherConfig({ value: published.remote_config, dir: server, source, env }, server)
  const own: object = Predicate.isObject(published.config) ? published.config : {}
  const document = mergeConfig(own, further)
  const text = JSON.stringify("$schema" in document ? document : { ...document, $schema: schemaAddress })
  const layer: TextLayer = { text, source, dir: `${server}/.well-known`, env }
  yield* Effect.logDebug("loaded remote config from well-known", { url: server })
  return layer
})

/**
 * What all servers publish for which a token is stored, and these tokens under their names. A server's configuration can use
 * its own token and those of the servers before it.
 */
export const wellKnownTexts = Effect.fnUntraced(function* (credentials: Auth.Credentials) {
  const texts: Array<TextLayer> = []
  let env: Variables = {}
  for (const [address, credential] of Object.entries(credentials)) {
    if (credential?.type !== "wellknown") continue
    env = { ...env, [credential.key]: credential.token }
    texts.push(yield* fetchWellKnown(address.replace(/\/+$/, ""), env))
  }
  return { texts, env }
})

export const loadWellKnownServers = Effect.fnUntraced(function* (credentials: Auth.Credentials) {
  const { texts, env } = yield* wellKnownTexts(credentials)
  const layers = yield* Effect.forEach(texts, (text) =>
    Effect.map(loadText(text), (config): Layer => ({ source: text.source, config, scope: "global" })),
  )
  return { layers, env }
})
