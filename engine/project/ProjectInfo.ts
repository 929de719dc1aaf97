/** A project as the engine's clients see it, and as its table keeps it. */
import { Schema } from "effect"
import type { ProjectTable } from "../foundation/database/tables/project.ts"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"
import { ProjectID } from "../foundation/identifier/ProjectID.ts"
import { NonNegativeInt } from "../foundation/wholeNumbers.ts"
import { Vcs } from "./ProjectV2.ts"

const { String } = Schema

export const Icon = Schema.Struct({
  /** A data URL, when the icon was found in the project. */
  url: optionalOmitted(String),
  /** What the user chose in its place. */
  override: optionalOmitted(String),
  color: optionalOmitted(String),
})
export type Icon = typeof Icon.Type

export const Commands = Schema.Struct({
  start: optionalOmitted(
    String.annotate({ description: "Startup script to run when creating a new workspace (worktree)" }),
  ),
})
export type Commands = typeof Commands.Type

/** Milliseconds since the Unix epoch. */
export const Time = Schema.Struct({
  created: NonNegativeInt,
  updated: NonNegativeInt,
  initialized: optionalOmitted(NonNegativeInt),
})

export const Info = Schema.Struct({
  id: ProjectID,
  /** The main working tree; "/" for directories that lie in no repository. */
  worktree: String,
  vcs: optionalOmitted(Vcs),
  name: optionalOmitted(String),
  icon: optionalOmitted(Icon),
  commands: optionalOmitted(Commands),
  time: Time,
  /** Further working trees. */
  sandboxes: Schema.Array(String),
}).annotate({ identifier: "Project" })
export type Info = typeof Info.Type

const changes = { name: optionalOmitted(String), icon: optionalOmitted(Icon), commands: optionalOmitted(Commands) }

/** What is missing stays as it is. */
export const UpdatePayload = Schema.Struct(changes).annotate({ identifier: "ProjectUpdateInput" })
export type UpdatePayload = typeof UpdatePayload.Type

export const UpdateInput = Schema.Struct({ projectID: ProjectID, ...changes })
export type UpdateInput = typeof UpdateInput.Type

export class NotFoundError extends Schema.TaggedError<NotFoundError>()("Project.NotFoundError", {
  projectID: ProjectID,
}) {}

export type Row = typeof ProjectTable.$inferSelect

const withoutNull = (fields: Readonly<Record<string, unknown>>) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null))

const decode = Schema.decodeUnknownSync(Info)

/** Throws when the row holds what this engine doesn't know, such as another version control. */
export const fromRow = (row: Row): Info => {
  const { id, worktree, vcs, name, commands, sandboxes } = row
  const icon = { url: row.icon_url, override: row.icon_url_override, color: row.icon_color }
  const time = { created: row.time_created, updated: row.time_updated, initialized: row.time_initialized }
  return decode(
    withoutNull({
      ...{ id, worktree, vcs, name, commands, sandboxes },
      icon: Object.values(icon).some(Boolean) ? withoutNull(icon) : null,
      time: withoutNull(time),
    }),
  )
}
