/** The last stop for what nobody expected: the client gets a reference, and the log tells what it stands for. */
import { randomUUID } from "node:crypto"
import { Cause, Effect } from "effect"
import * as HttpServerError from "effect/http/HttpServerError"
import * as HttpServerRespondable from "effect/http/HttpServerRespondable"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as ConfigError from "../../config/ConfigErrorV1.ts"
import { NamedError } from "../../foundation/error/NamedError.ts"

/** The user can mend these. */
const configurationErrors = [
  ConfigError.JsonError,
  ConfigError.InvalidError,
  ConfigError.FrontmatterError,
  ConfigError.DirectoryTypoError,
]

const isConfigurationError = (defect: unknown): defect is NamedError =>
  defect instanceof NamedError && configurationErrors.some(({ isInstance }) => isInstance(defect))

const answersItself = (defect: unknown) =>
  HttpServerResponse.isHttpServerResponse(defect) ||
  HttpServerRespondable.isRespondable(defect) ||
  HttpServerError.isHttpServerError(defect)

export const reference = () => `err_${randomUUID().slice(0, 8)}`

export const unexpected = "Unexpected server error. Check server logs for details."

export const answerDefects = <E, R>(next: Effect.Effect<HttpServerResponse.HttpServerResponse, E, R>) =>
  Effect.catchCause(next, (cause) => {
    const reason = cause.reasons.find((reason) => Cause.isDieReason(reason) && !answersItself(reason.defect))
    if (!reason || !Cause.isDieReason(reason)) return Effect.failCause(cause)
    const { defect } = reason
    if (isConfigurationError(defect)) {
      return Effect.succeed(HttpServerResponse.jsonUnsafe(defect.toObject(), { status: 400 }))
    }
    const ref = reference()
    const body = new NamedError.Unknown({ message: unexpected, ref }).toObject()
    return Effect.as(Effect.logError("failed", { ref }, cause), HttpServerResponse.jsonUnsafe(body, { status: 500 }))
  })
