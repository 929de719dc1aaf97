import { Schema } from "effect"

/** Snapshots go after a week, the user's git may have cleared away what they borrow, or there is no git any more. */
export class LostError extends Schema.TaggedError<LostError>()("Snapshot.LostError", { hash: Schema.String }) {
  override get message() {
    return "The files stay as they are: what they were then is no longer stored, or git can't read it. Snapshots are kept for a week."
  }
}

/** The files can't go back for now. None has changed. */
export class RefusedError extends Schema.TaggedError<RefusedError>()("Snapshot.RefusedError", {
  reason: Schema.String,
}) {
  override get message() {
    return `The files stay as they are: ${this.reason}`
  }
}

/** All others have gone. */
export class StuckError extends Schema.TaggedError<StuckError>()("Snapshot.StuckError", {
  /** By their paths in the working tree. */
  files: Schema.Array(Schema.String),
}) {
  override get message() {
    const [first, ...others] = this.files
    const names = others.length > 0 ? `${first} and ${others.length} more` : first
    return `Not all files could be changed, perhaps since they are open elsewhere or protected: ${names}`
  }
}

export type RevertError = LostError | RefusedError | StuckError
