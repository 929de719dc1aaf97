/** What callers ask of workspaces, what they are told, and how it can fail. */
import { Schema } from "effect"
import * as Event from "../../foundation/event/Event.ts"
import { ProjectID } from "../../foundation/identifier/ProjectID.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import { WorkspaceID } from "../../foundation/identifier/WorkspaceID.ts"

export { Info } from "../../plugin/WorkspaceAdapter.ts"

const { Finite, Json, Literals, NullOr, optional, String, Struct } = Schema

export const CreateInput = Struct({
  id: optional(String),
  type: String,
  branch: optional(NullOr(String)),
  projectID: ProjectID,
  extra: optional(Json),
})
export type CreateInput = typeof CreateInput.Type

export const SessionWarpInput = Struct({
  /** Null for the project's own directory. */
  workspaceID: NullOr(WorkspaceID),
  sessionID: SessionID,
  /** Whether what isn't committed comes along. */
  copyChanges: optional(Schema.Boolean),
})
export type SessionWarpInput = typeof SessionWarpInput.Type

export const Status = Literals(["connected", "connecting", "disconnected", "error"])
export type Status = typeof Status.Type

export const ConnectionStatus = Struct({ workspaceID: WorkspaceID, status: Status }).annotate({
  identifier: "WorkspaceEvent.ConnectionStatus",
})
export type ConnectionStatus = typeof ConnectionStatus.Type

export const StatusChanged = Event.define({ type: "workspace.status", schema: ConnectionStatus.fields })
/** Adapters can tell of their own work. */
const Ready = Event.define({ type: "workspace.ready", schema: { name: String } })
const Failed = Event.define({ type: "workspace.failed", schema: { message: String } })
export const Definitions = Event.inventory(Ready, Failed, StatusChanged)

export class CreateFailed extends Schema.TaggedError<CreateFailed>()("WorkspaceCreateFailed", { message: String }) {}

export class NotFoundError extends Schema.TaggedError<NotFoundError>()("WorkspaceNotFoundError", {
  message: String,
  workspaceID: WorkspaceID,
}) {}

/** Sessions from before there were events can't move to another engine. */
export class SessionEventsNotFoundError extends Schema.TaggedError<SessionEventsNotFoundError>()(
  "WorkspaceSessionEventsNotFoundError",
  { message: String, sessionID: SessionID },
) {}

export class SessionWarpHttpError extends Schema.TaggedError<SessionWarpHttpError>()("WorkspaceSessionWarpHttpError", {
  message: String,
  workspaceID: WorkspaceID,
  sessionID: SessionID,
  status: Finite,
  body: String,
}) {}

/** The changes couldn't be taken along: the session stays where it is. */
export class ChangesLeftBehind extends Schema.TaggedError<ChangesLeftBehind>()("WorkspaceChangesLeftBehind", {
  message: String,
}) {}

export class SyncHttpError extends Schema.TaggedError<SyncHttpError>()("WorkspaceSyncHttpError", {
  message: String,
  status: Finite,
  body: optional(String),
}) {}

/** How far the copies of sessions have to be: the last sequence number of each. */
export type Fence = Readonly<Record<string, number>>

export class SyncTimeoutError extends Schema.TaggedError<SyncTimeoutError>()("WorkspaceSyncTimeoutError", {
  message: String,
  state: Schema.Record(String, Finite),
}) {}
