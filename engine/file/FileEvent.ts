/** What becomes of files, whoever changes them. */
import { Schema } from "effect"
import * as Event from "../foundation/event/Event.ts"

/** An agent has written the file. */
export const Edited = Event.define({ type: "file.edited", schema: { file: Schema.String } })

export const FileUpdate = Schema.Literals(["add", "change", "unlink"])
export type FileUpdate = typeof FileUpdate.Type

export const Updated = Event.define({
  type: "file.watcher.updated",
  schema: { file: Schema.String, event: FileUpdate },
})

export const Definitions = Event.inventory(Edited, Updated)
