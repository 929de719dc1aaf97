/** Told to the whole process, whichever directory it happened in. */
import * as Event from "../foundation/event/Event.ts"
import { Info } from "./ProjectInfo.ts"

export const Updated = Event.define({ type: "project.updated", schema: Info.fields })
export const Definitions = Event.inventory(Updated)
