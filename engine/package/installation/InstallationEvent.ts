import { Schema } from "effect"
import * as Event from "../../foundation/event/Event.ts"

/** The new version begins with the next start. */
export const Updated = Event.define({ type: "installation.updated", schema: { version: Schema.String } })
const UpdateAvailable = Event.define({
  type: "installation.update-available",
  schema: { version: Schema.String },
})
export const Definitions = Event.inventory(Updated, UpdateAvailable)
