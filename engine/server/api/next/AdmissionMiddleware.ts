import { Layer } from "effect"
import * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import { UnauthorizedError } from "../../answer/apiErrors.ts"

/** Says in the document what `access/admit.ts` answers to strangers. None of them gets as far as here. */
export class AdmissionMiddleware extends HttpApiMiddleware.Service<AdmissionMiddleware>()(
  "@tessaret/HttpApiAuthorization",
  { error: UnauthorizedError },
) {}

export const admissionLayer = Layer.succeed(AdmissionMiddleware, (next) => next)
