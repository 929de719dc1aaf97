/** Asks the publisher of each kind of installation for the newest version. */
import { Effect, Schema } from "effect"
import * as HttpClient from "effect/http/HttpClient"
import * as HttpClientRequest from "effect/http/HttpClientRequest"
import * as HttpClientResponse from "effect/http/HttpClientResponse"
import { withTransientReadRetry } from "../../foundation/withTransientReadRetry.ts"
import * as NpmConfig from "../NpmConfig.ts"
import type { Method } from "./methods.ts"

/**
 * `String` is the schema from here on and hides the global of that name.
 */
const { NonEmptyArray, String, Struct } = Schema

/** Who has a mirror names it in the environment. */
const addresses = {
  TESSARET_HOMEBREW_URL: "https://formulae.brew.sh",
  TESSARET_CHOCOLATEY_URL: "https://community.chocolatey.org",
  TESSARET_GITHUB_RAW_URL: "https://raw.githubusercontent.com",
  TESSARET_GITHUB_API_URL: "https://api.github.com",
}

/**
 * An empty setting counts as none. One slash at its end is dropped, because each path brings its
 * own.
 */
const at = (setting: keyof typeof addresses, path: string) =>
  (process.env[setting] || addresses[setting]).replace(/\/$/, "") + path

const Published = Struct({ version: String })
const Release = Struct({ tag_name: String })
const Formula = Struct({ versions: Struct({ stable: String }) })
const Feed = Struct({ d: Struct({ results: NonEmptyArray(Struct({ Version: String })) }) })
const readFormulae = Schema.decodeUnknownEffect(Schema.fromJsonString(Struct({ formulae: NonEmptyArray(Formula) })))

const newestOnly = "/api/v2/Packages?$filter=Id%20eq%20%27tessaret%27%20and%20IsLatestVersion&$select=Version"

/**
 * Builds one Effect for each kind of publisher and returns the function that picks among them; no
 * request is sent until the picked one runs. The mirrors for Chocolatey, Scoop and GitHub releases
 * are read from the environment right here, so they have to be set before this call.
 */
export const makeLatestVersion = (
  client: HttpClient.HttpClient,
  channel: string,
  text: (command: ReadonlyArray<string>) => Effect.Effect<string>,
  findFormula: Effect.Effect<string>,
) => {
  // The retry wraps the bare client and the status check lies outside it, so the retry sees a
  // response before a bad status has become an error.
  const http = HttpClient.filterStatusOk(withTransientReadRetry(client))
  const ask = <A>(schema: Schema.Codec<A, any>, address: string, accept = "application/json") =>
    Effect.flatMap(
      http.execute(HttpClientRequest.get(address, { headers: { accept } })),
      HttpClientResponse.schemaBodyJson(schema),
    )

  const ofNpm = Effect.gen(function* () {
    const registry = yield* Effect.promise(() => NpmConfig.registry(process.cwd()))
    return (yield* ask(Published, `${registry}/tessaret-ai/${channel}`)).version
  })

  const ofBrew = Effect.gen(function* () {
    const formula = yield* findFormula
    if (!formula.includes("/"))
      return (yield* ask(Formula, at("TESSARET_HOMEBREW_URL", "/api/formula/tessaret.json"))).versions.stable
    // The public list of formulae doesn't cover a tap, so brew itself is asked about it.
    const { formulae } = yield* readFormulae(yield* text(["brew", "info", "--json=v2", formula]))
    return formulae[0].versions.stable
  })

  // The verbose form of the answer is the one that wraps its entries in `d.results`.
  const ofChoco = Effect.map(
    ask(Feed, at("TESSARET_CHOCOLATEY_URL", newestOnly), "application/json;odata=verbose"),
    ({ d }) => d.results[0].Version,
  )

  const ofScoop = Effect.map(
    ask(Published, at("TESSARET_GITHUB_RAW_URL", "/ScoopInstaller/Main/master/bucket/tessaret.json")),
    ({ version }) => version,
  )

  // The tag `v1.2.0` gives `1.2.0`.
  const ofReleases = Effect.map(
    ask(Release, at("TESSARET_GITHUB_API_URL", "/repos/quillmark/tessaret/releases/latest")),
    (release) => release.tag_name.replace(/^v/, ""),
  )

  return (method: Method): Effect.Effect<string> => {
    const found = { npm: ofNpm, bun: ofNpm, pnpm: ofNpm, brew: ofBrew, choco: ofChoco, scoop: ofScoop }
    // yarn, "curl" and "unknown" have no entry and fall back to the releases. `orDie` turns a
    // failed request or an unexpected answer into a defect.
    return Effect.orDie(method in found ? found[method as keyof typeof found] : ofReleases)
  }
}
