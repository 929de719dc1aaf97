import { Schema } from "effect"
import { errorMessage } from "../../../foundation/error/errorFormat.ts"
import { AttemptID } from "./records.ts"

/** The user has to bring back a code first. */
export class CodeRequiredError extends Schema.TaggedError<CodeRequiredError>()("Integration.CodeRequired", {
  attemptID: AttemptID,
}) {}

/** The other side refused, couldn't be reached, or was too late. */
export class AuthorizationError extends Schema.TaggedError<AuthorizationError>()("Integration.Authorization", {
  cause: Schema.Defect(),
}) {
  override get message() {
    return errorMessage(this.cause)
  }
}
