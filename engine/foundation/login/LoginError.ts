import { Data } from "effect"

/** A login can't begin, go on or be renewed. The message is for the person. */
export class LoginError extends Data.TaggedError("LoginError")<{
  readonly message: string
  /** The provider could not be reached. A moment later it may be there. */
  readonly isUnreachable?: boolean
}> {}
