/** What the session store is asked for, as records that the API can decode. */
import { Schema } from "effect"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"
import { MessageID } from "../foundation/identifier/MessageID.ts"
import { ProjectID } from "../foundation/identifier/ProjectID.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"
import { WorkspaceID } from "../foundation/identifier/WorkspaceID.ts"
import { NonNegativeInt } from "../foundation/wholeNumbers.ts"
import { Ruleset } from "../permission/PermissionRule.ts"
import { SessionInfo } from "./record/SessionInfo.ts"

export const ProjectInfo = Schema.Struct({
  id: ProjectID,
  name: optionalOmitted(Schema.String),
  worktree: Schema.String,
}).annotate({ identifier: "ProjectSummary" })
export type ProjectInfo = typeof ProjectInfo.Type

/** A session of any project. */
export const GlobalInfo = Schema.Struct({ ...SessionInfo.fields, project: Schema.NullOr(ProjectInfo) }).annotate({
  identifier: "GlobalSession",
})
export type GlobalInfo = typeof GlobalInfo.Type

export const Metadata = Schema.Record(Schema.String, Schema.Unknown)
export type Metadata = typeof Metadata.Type

export const ArchivedTimestamp = Schema.Finite

export const CreateInput = Schema.Struct({
  parentID: optionalOmitted(SessionID),
  title: optionalOmitted(Schema.String),
  agent: SessionInfo.fields.agent,
  model: SessionInfo.fields.model,
  metadata: optionalOmitted(Metadata),
  permission: optionalOmitted(Ruleset),
  workspaceID: optionalOmitted(WorkspaceID),
})
export type CreateInput = typeof CreateInput.Type

export const ForkInput = Schema.Struct({
  sessionID: SessionID,
  /** The first message that isn't copied. */
  messageID: optionalOmitted(MessageID),
})
export type ForkInput = typeof ForkInput.Type

export const GetInput = SessionID
export const ChildrenInput = SessionID
export const RemoveInput = SessionID

export const SetTitleInput = Schema.Struct({ sessionID: SessionID, title: Schema.String })
export type SetTitleInput = typeof SetTitleInput.Type

export const SetArchivedInput = Schema.Struct({ sessionID: SessionID, time: optionalOmitted(ArchivedTimestamp) })
export type SetArchivedInput = typeof SetArchivedInput.Type

export const SetMetadataInput = Schema.Struct({ sessionID: SessionID, metadata: Metadata })
export type SetMetadataInput = typeof SetMetadataInput.Type

export const SetPermissionInput = Schema.Struct({ sessionID: SessionID, permission: Ruleset })
export type SetPermissionInput = typeof SetPermissionInput.Type

export const SetRevertInput = Schema.Struct({
  sessionID: SessionID,
  revert: SessionInfo.fields.revert,
  summary: SessionInfo.fields.summary,
})
export type SetRevertInput = typeof SetRevertInput.Type

export const MessagesInput = Schema.Struct({ sessionID: SessionID, limit: optionalOmitted(NonNegativeInt) })
export type MessagesInput = typeof MessagesInput.Type
