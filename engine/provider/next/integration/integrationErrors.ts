import { Schema } from "effect"
import { causes } from "../../../foundation/error/causes.ts"
import { errorMessage } from "../../../foundation/error/errorFormat.ts"
import { unwrap } from "../../refineRejection.ts"
import { AttemptID } from "./records.ts"

/** The user has to bring back a code first. */
export class CodeRequiredError extends Schema.TaggedError<CodeRequiredError>()("Integration.CodeRequired", {
  attemptID: AttemptID,
}) {}

/** The other side refused, couldn't be reached, or was too late. */
export class AuthorizationError extends Schema.TaggedError<AuthorizationError>()("Integration.Authorization", {
  cause: Schema.Defect(),
}) {
  /** Often only what lies behind a failure tells the reason: that nobody answers, or that the disk is full. */
  override get message() {
    const reasons = new Set([...causes(unwrap(this.cause))].map(errorMessage))
    return [...reasons].join(": ") || errorMessage(this.cause)
  }
}
