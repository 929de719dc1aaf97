/** Logins come from plugins, which fail in many ways. In each of them the user learns that the login failed, and why. */
import { Cause, Effect, Schema } from "effect"
import * as Credential from "../Credential.ts"
import { AuthorizationError } from "./integrationErrors.ts"

const toAuthorizationError = (cause: unknown) =>
  cause instanceof AuthorizationError ? cause : new AuthorizationError({ cause })

export const askLogin = <A, R>(ask: () => Effect.Effect<A, unknown, R>): Effect.Effect<A, AuthorizationError, R> =>
  Effect.catchCause(Effect.suspend(ask), (cause) => Effect.fail(toAuthorizationError(Cause.squash(cause))))

const isLogin = Schema.is(Credential.OAuth)

/** Nothing else may take the place of a login that still works. */
export const askForTokens = (
  ask: () => Effect.Effect<Credential.OAuth, unknown>,
): Effect.Effect<Credential.OAuth, AuthorizationError> =>
  askLogin(() => Effect.filterOrFail(ask(), isLogin, () => new Error("The login brought no tokens that can be used.")))
