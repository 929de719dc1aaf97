import { Schema } from "effect"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { MessageID } from "../../foundation/identifier/MessageID.ts"
import { PartID } from "../../foundation/identifier/PartID.ts"
import { ProjectID } from "../../foundation/identifier/ProjectID.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import { WorkspaceID } from "../../foundation/identifier/WorkspaceID.ts"
import { NonNegativeInt } from "../../foundation/wholeNumbers.ts"
import { Ruleset } from "../../permission/PermissionRule.ts"
import { FileDiff } from "../../git/FileDiff.ts"
import * as ModelV2 from "../../provider/ModelV2.ts"
import * as ProviderV2 from "../../provider/ProviderV2.ts"
import { TokenTotals } from "./Tokens.ts"

const { Finite, String } = Schema

export const SessionInfo = Schema.Struct({
  id: SessionID,
  /** A short name for people. */
  slug: String,
  projectID: ProjectID,
  workspaceID: optionalOmitted(WorkspaceID),
  directory: String,
  /** The directory from the root of the working tree, with forward slashes. */
  path: optionalOmitted(String),
  /** The session that started this one. */
  parentID: optionalOmitted(SessionID),
  summary: optionalOmitted(
    Schema.Struct({
      additions: Finite,
      deletions: Finite,
      files: Finite,
      diffs: optionalOmitted(Schema.Array(FileDiff)),
    }),
  ),
  cost: optionalOmitted(Finite),
  tokens: optionalOmitted(TokenTotals),
  share: optionalOmitted(Schema.Struct({ url: String })),
  title: String,
  agent: optionalOmitted(String),
  model: optionalOmitted(
    Schema.Struct({ id: ModelV2.ID, providerID: ProviderV2.ID, variant: optionalOmitted(String) }),
  ),
  /** Of the engine that created the session. */
  version: String,
  metadata: optionalOmitted(Schema.Record(String, Schema.Unknown)),
  time: Schema.Struct({
    created: NonNegativeInt,
    updated: NonNegativeInt,
    compacting: optionalOmitted(NonNegativeInt),
    archived: optionalOmitted(Finite),
  }),
  permission: optionalOmitted(Ruleset),
  /** Set while the session stands at an earlier message, until the user goes on from there. */
  revert: optionalOmitted(
    Schema.Struct({
      messageID: MessageID,
      partID: optionalOmitted(PartID),
      snapshot: optionalOmitted(String),
      diff: optionalOmitted(String),
    }),
  ),
}).annotate({ identifier: "Session" })
export type SessionInfo = typeof SessionInfo.Type
