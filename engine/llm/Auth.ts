/** How a route puts credentials on its requests. Secrets are loaded anew for each request, and only then. */
import { Config, Data, Effect } from "effect"
import * as Headers from "effect/http/Headers"
import { conceal } from "../foundation/log/secrets.ts"
import { Authentication, InvalidRequest, LLMError } from "./LLMError.ts"
import type { LLMRequest } from "./LLMRequest.ts"

export class MissingCredential extends Data.TaggedError("LLM.MissingCredential")<{ readonly message: string }> {}

export type AuthFailure = MissingCredential | Config.ConfigError | LLMError

export interface AuthInput {
  readonly request: LLMRequest
  readonly method: string
  /** With its query. It and the body are there for those who sign requests. */
  readonly url: string
  readonly body: string
  /** Those of the route and of the request so far. */
  readonly headers: Headers.Headers
}

/** One step that makes new headers of the given ones. */
export class LLMAuth {
  readonly apply: (input: AuthInput) => Effect.Effect<Headers.Headers, AuthFailure>

  constructor(apply: LLMAuth["apply"]) {
    this.apply = apply
  }

  andThen(other: LLMAuth): LLMAuth {
    return auth((input) => Effect.flatMap(this.apply(input), (headers) => other.apply({ ...input, headers })))
  }

  /** The other one starts from the input as it was. */
  orElse(other: LLMAuth): LLMAuth {
    return auth((input) => this.apply(input).pipe(Effect.catch(() => other.apply(input))))
  }

  pipe<B>(next: (self: LLMAuth) => B): B {
    return next(this)
  }
}

/** Blanks around it do no harm. */
const canBeSent = (secret: string) => !/[^\t\x20-\x7E\x80-\xFF]/.test(secret.trim())

/** The platform would call it a lost connection, after which everybody asks again. */
const unsendable = (name: string) => {
  const message = `The credential for "${name}" holds characters that can't be sent. It may not have been copied right`
  return new LLMError({ module: "Auth", method: "apply", reason: new Authentication({ message, kind: "invalid" }) })
}

export class LLMCredential {
  readonly load: Effect.Effect<string, AuthFailure>

  constructor(load: LLMCredential["load"]) {
    this.load = Effect.tap(load, (secret) => Effect.sync(() => conceal(secret)))
  }

  orElse(other: LLMCredential): LLMCredential {
    return credential(this.load.pipe(Effect.catch(() => other.load)))
  }

  bearer(): LLMAuth {
    return this.#setHeader("authorization", (secret) => `Bearer ${secret}`)
  }

  header(name: string): LLMAuth {
    return this.#setHeader(name, (secret) => secret)
  }

  pipe<B>(next: (self: LLMCredential) => B): B {
    return next(this)
  }

  #setHeader(name: string, valueOf: (secret: string) => string): LLMAuth {
    return auth(({ headers }) =>
      Effect.flatMap(this.load, (secret) =>
        canBeSent(secret) ? Effect.succeed(Headers.set(headers, name, valueOf(secret))) : Effect.fail(unsendable(name)),
      ),
    )
  }
}

export const credential = (load: LLMCredential["load"]): LLMCredential => new LLMCredential(load)
export const auth = (apply: LLMAuth["apply"]): LLMAuth => new LLMAuth(apply)

export const none: LLMAuth = auth(({ headers }) => Effect.succeed(headers))

export const value = (secret: string): LLMCredential => credential(Effect.succeed(secret))

/** `name` is what its owner calls it: "apiKey". */
export const optional = (secret: string | undefined, name: string): LLMCredential =>
  secret === undefined
    ? credential(Effect.fail(new MissingCredential({ message: `Missing credential: ${name}` })))
    : value(secret)

/** By default, an environment variable. An empty one counts as not set. */
export const config = (name: string): LLMCredential => credential(Config.NonEmptyString(name))

const asCredential = (given: string | LLMCredential) => (typeof given === "string" ? value(given) : given)

export const bearer = (given: string | LLMCredential): LLMAuth => asCredential(given).bearer()

/** Without a credential, it waits for one: `credential.pipe(header("x-api-key"))`. */
export function header(name: string): (given: string | LLMCredential) => LLMAuth
export function header(name: string, given: string | LLMCredential): LLMAuth
export function header(name: string, given?: string | LLMCredential) {
  const withCredential = (one: string | LLMCredential) => asCredential(one).header(name)
  return given === undefined ? withCredential : withCredential(given)
}

export const remove = (name: string): LLMAuth => auth(({ headers }) => Effect.succeed(Headers.remove(headers, name)))

export const toLLMError = (error: AuthFailure): LLMError => {
  if (error._tag === "LLM.Error") return error
  const message = `Failed to resolve auth config: ${error.message}`
  const reason =
    error._tag === "ConfigError"
      ? new InvalidRequest({ message })
      : new Authentication({ message: error.message, kind: "missing" })
  return new LLMError({ module: "Auth", method: "apply", reason })
}

export const toEffect =
  ({ apply }: LLMAuth) =>
  (input: AuthInput): Effect.Effect<Headers.Headers, LLMError> =>
    Effect.mapError(apply(input), toLLMError)
