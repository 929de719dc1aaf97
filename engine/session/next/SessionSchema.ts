/** Sessions as the newer generation knows them. */
import { Schema } from "effect"
import * as Location from "../../foundation/event/Location.ts"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { AgentID } from "../../foundation/identifier/AgentID.ts"
import { ProjectID } from "../../foundation/identifier/ProjectID.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import { TreeChange } from "../../git/TreeChange.ts"
import * as ModelV2 from "../../provider/ModelV2.ts"
import { TokenTotals } from "../record/Tokens.ts"
import * as SessionMessage from "./SessionMessage.ts"

const { Finite, String, Struct } = Schema

export { SessionID as ID }

/** A session that was taken back, until its user goes on from there or returns. */
export const RevertState = Struct({
  /** The last message that stays. */
  messageID: SessionMessage.ID,
  /** What the files were like before. */
  snapshot: optionalOmitted(String),
  /** All patches of `files`. */
  diff: String,
  files: optionalOmitted(Schema.Array(TreeChange)),
}).annotate({ identifier: "Session.RevertState" })
export type RevertState = typeof RevertState.Type

export const Info = Struct({
  id: SessionID,
  parentID: optionalOmitted(SessionID),
  projectID: ProjectID,
  agent: optionalOmitted(AgentID),
  model: optionalOmitted(ModelV2.Ref),
  cost: Finite,
  tokens: TokenTotals,
  time: Struct({ created: Finite, updated: Finite, archived: optionalOmitted(Finite) }),
  title: String,
  location: Location.Ref,
  /** The directory from that of the project. */
  subpath: optionalOmitted(String),
  revert: optionalOmitted(RevertState),
}).annotate({ identifier: "SessionV2.Info" })
export type Info = typeof Info.Type

/** Where a page of a list of sessions begins. */
export const ListAnchor = Struct({
  id: SessionID,
  /** When that session was created. */
  time: Finite,
  direction: Schema.Literals(["previous", "next"]),
}).annotate({ identifier: "Session.ListAnchor" })
export type ListAnchor = typeof ListAnchor.Type
