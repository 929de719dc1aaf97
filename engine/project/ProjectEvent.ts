/** Told to the whole process, whichever directory it happened in. */
import * as Event from "../foundation/event/Event.ts"
import { ProjectID } from "../foundation/identifier/ProjectID.ts"
import { Info } from "./ProjectInfo.ts"

export const Updated = Event.define({ type: "project.updated", schema: Info.fields })

/** Another directory holds the project, or one no longer does. */
export const DirectoriesUpdated = Event.define({
  type: "project.directories.updated",
  schema: { projectID: ProjectID },
})
export const Definitions = Event.inventory(Updated, DirectoriesUpdated)
