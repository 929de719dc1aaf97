import { ConfigProvider, Effect } from "effect"
import * as Headers from "effect/http/Headers"
import { assert, describe, it } from "vitest"
import * as Auth from "./Auth.ts"
import { withoutSecrets } from "../foundation/log/secrets.ts"

const environment = ConfigProvider.layer(ConfigProvider.fromEnv({ env: { SECOND_KEY: "second", EMPTY_KEY: "" } }))

const input = {
  method: "POST",
  url: "https://example.com",
  body: "",
  headers: Headers.fromInput({ Authorization: "old", "x-other": "1" }),
} as Auth.AuthInput

const headersFrom = (auth: Auth.LLMAuth) =>
  Effect.runSync(
    Auth.toEffect(auth)(input).pipe(
      Effect.provide(environment),
      Effect.map((headers): Record<string, string> => ({ ...headers })),
    ),
  )

const failureOf = (auth: Auth.LLMAuth) =>
  Effect.runSync(Effect.flip(Auth.toEffect(auth)(input)).pipe(Effect.provide(environment))).reason

describe("credentials", () => {
  it("replace one header and leave the others", () => {
    assert.deepStrictEqual(headersFrom(Auth.bearer("k")), { authorization: "Bearer k", "x-other": "1" })
    assert.deepStrictEqual(
      headersFrom(Auth.remove("Authorization").andThen(Auth.value("k").pipe(Auth.header("api-key")))),
      {
        "x-other": "1",
        "api-key": "k",
      },
    )
  })

  it("come from the first place that has them", () => {
    const places = (apiKey?: string) =>
      Auth.optional(apiKey, "apiKey").orElse(Auth.config("EMPTY_KEY")).orElse(Auth.config("SECOND_KEY")).bearer()
    assert.strictEqual(headersFrom(places("first")).authorization, "Bearer first")
    assert.strictEqual(headersFrom(places()).authorization, "Bearer second")
  })

  it("tell what is missing", () => {
    const option = Auth.optional(undefined, "apiKey")
    const variable = Auth.config("NO_KEY")
    assert.deepInclude(failureOf(variable.orElse(option).bearer()), { _tag: "Authentication", kind: "missing" })
    assert.match(failureOf(option.orElse(variable).bearer()).message, /^Failed to resolve auth config: .*NO_KEY/s)
  })

  it("that no header can hold are told as such, and not repeated", () => {
    const { message, ...reason } = failureOf(Auth.bearer("ключ"))
    assert.deepInclude(reason, { _tag: "Authentication", kind: "invalid" })
    assert.notInclude(message, "ключ")
  })

  it("give way to another step, which starts from the first headers", () => {
    const failing = Auth.remove("x-other").andThen(Auth.optional(undefined, "apiKey").bearer())
    assert.deepStrictEqual(headersFrom(failing.orElse(Auth.none)), { authorization: "old", "x-other": "1" })
  })

  it("stay out of the logs once they are loaded", () => {
    headersFrom(Auth.header("x-key", "correct horse battery"))
    assert.notInclude(withoutSecrets("It said correct horse battery."), "horse")
  })
})
