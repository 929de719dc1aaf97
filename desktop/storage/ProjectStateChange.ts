import {
  projectEventSchema,
  projectSnapshotSchema,
  type ProjectEvent,
  type ProjectSnapshot,
} from "@vantelo/contracts/project"
import { isEventOf, isEventOfSession } from "./projectIdentity.ts"

/** A project's next state, as every store that writes one takes it. */
export interface ProjectStateChange {
  /** The record that the change was derived from. */
  readonly previousProject: ProjectSnapshot
  readonly project: ProjectSnapshot
  readonly events: readonly ProjectEvent[]
}

export const parseStateChange = ({ previousProject, project, events }: ProjectStateChange): ProjectStateChange => ({
  previousProject: projectSnapshotSchema.parse(previousProject),
  project: projectSnapshotSchema.parse(project),
  events: events.map((event) => projectEventSchema.parse(event)),
})

/** Whether there are enough events, and all of them belong to the project and to its session after the change. */
export const hasOwnEvents = ({ project, events }: ProjectStateChange, atLeast: number) =>
  events.length >= atLeast && events.every(isEventOf(project)) && events.every(isEventOfSession(project))
