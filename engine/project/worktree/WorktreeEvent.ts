/** What becomes of a new working tree after its maker has had an answer. */
import { Schema } from "effect"
import * as Event from "../../foundation/event/Event.ts"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"

/** Its files are there, and its directory is open. */
export const Ready = Event.define({
  type: "worktree.ready",
  schema: { name: Schema.String, branch: optionalOmitted(Schema.String) },
})
export const Failed = Event.define({ type: "worktree.failed", schema: { message: Schema.String } })
export const Definitions = Event.inventory(Ready, Failed)
