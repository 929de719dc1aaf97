import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { AbsolutePath } from "../../../../foundation/database/storedPath.ts"
import * as Location from "../../../../foundation/event/Location.ts"
import { AgentID } from "../../../../foundation/identifier/AgentID.ts"
import { ProjectID } from "../../../../foundation/identifier/ProjectID.ts"
import { SessionID } from "../../../../foundation/identifier/SessionID.ts"
import { WorkspaceID } from "../../../../foundation/identifier/WorkspaceID.ts"
import * as ModelV2 from "../../../../provider/ModelV2.ts"
import { Delivery } from "../../../../session/next/Delivery.ts"
import { PromptInput } from "../../../../session/next/PromptInput.ts"
import * as SessionEvent from "../../../../session/next/SessionEvent.ts"
import * as SessionInput from "../../../../session/next/SessionInput.ts"
import * as SessionMessage from "../../../../session/next/SessionMessage.ts"
import { Info, RevertState } from "../../../../session/next/SessionSchema.ts"
import {
  ConflictError,
  InvalidCursorError,
  MessageNotFoundError,
  ServiceUnavailableError,
  SessionBusyError,
  SessionNotFoundError,
  UnknownError,
} from "../../../answer/apiErrors.ts"
import { SessionLocationMiddleware } from "../../../instance/RequestPlace.ts"
import { named, QueryCount } from "../../endpoint.ts"
import { EventStream } from "../../global/GlobalApi.ts"
import { Cursors } from "../cursor.ts"
import { anyLimit, limitUpTo } from "../limitUpTo.ts"

const { Boolean, Literals, String, Struct, optional } = Schema

const root = "/api/session"
const one = `${root}/:sessionID` as const
const params = { sessionID: SessionID }
const error = SessionNotFoundError
const unavailable = [SessionNotFoundError, ServiceUnavailableError] as const

const answer = <S extends Schema.Top>(data: S) => Struct({ data })

export const DefaultSessionsLimit = 50
export const DefaultSessionHistoryLimit = 50

export const SessionsQuery = Struct({
  directory: optional(AbsolutePath),
  project: optional(ProjectID),
  subpath: optional(String),
  workspace: optional(WorkspaceID),
  search: optional(String),
  order: optional(Literals(["asc", "desc"])),
  limit: optional(anyLimit),
  cursor: optional(String),
})
export type SessionsQuery = typeof SessionsQuery.Type

export const SessionActive = Struct({ type: Schema.Literal("running") })

export class SessionGroup extends HttpApiGroup.make("server.session")
  .add(
    HttpApiEndpoint.get("session.get", one, { params, success: answer(Info), error }).annotateMerge(
      named("v2.session.get", "Get session", "Retrieve a session by ID."),
    ),
    HttpApiEndpoint.post("session.switchAgent", `${one}/agent`, {
      params,
      payload: Struct({ agent: AgentID }),
      error,
    }).annotateMerge(
      named("v2.session.switchAgent", "Switch session agent", "Switch the agent used by subsequent provider turns."),
    ),
    HttpApiEndpoint.post("session.switchModel", `${one}/model`, {
      params,
      payload: Struct({ model: ModelV2.Ref }),
      error,
    }).annotateMerge(
      named("v2.session.switchModel", "Switch session model", "Switch the model used by subsequent provider turns."),
    ),
    HttpApiEndpoint.post("session.prompt", `${one}/prompt`, {
      params,
      payload: Struct({
        id: optional(SessionMessage.ID),
        prompt: PromptInput,
        delivery: optional(Delivery),
        resume: optional(Boolean),
      }),
      success: answer(SessionInput.Admitted),
      error: [ConflictError, SessionNotFoundError],
    }).annotateMerge(
      named(
        "v2.session.prompt",
        "Send message",
        "Durably admit one session input and schedule agent-loop execution unless resume is false.",
      ),
    ),
    HttpApiEndpoint.post("session.compact", `${one}/compact`, { params, error: unavailable }).annotateMerge(
      named("v2.session.compact", "Compact session", "Compact a session conversation."),
    ),
    HttpApiEndpoint.post("session.wait", `${one}/wait`, { params, error: unavailable }).annotateMerge(
      named("v2.session.wait", "Wait for session", "Wait for a session agent loop to become idle."),
    ),
    HttpApiEndpoint.post("session.revert.stage", `${one}/revert/stage`, {
      params,
      payload: Struct({ messageID: SessionMessage.ID, files: optional(Boolean) }),
      success: answer(RevertState),
      error: [MessageNotFoundError, SessionNotFoundError, SessionBusyError, UnknownError],
    }).annotateMerge(
      named(
        "v2.session.revert.stage",
        "Stage session revert",
        "Stage or move a reversible session boundary and optionally apply its file changes.",
      ),
    ),
    HttpApiEndpoint.post("session.revert.clear", `${one}/revert/clear`, {
      params,
      error: [SessionNotFoundError, SessionBusyError, UnknownError],
    }).annotateMerge(
      named("v2.session.revert.clear", "Clear staged revert", "Return to the newest message, and its files with it."),
    ),
    HttpApiEndpoint.post("session.revert.commit", `${one}/revert/commit`, {
      params,
      error: [SessionNotFoundError, SessionBusyError],
    }).annotateMerge(
      named("v2.session.revert.commit", "Commit staged revert", "Remove the messages after the staged boundary."),
    ),
    HttpApiEndpoint.get("session.context", `${one}/context`, {
      params,
      success: answer(Schema.Array(SessionMessage.Message)),
      error: [SessionNotFoundError, UnknownError],
    }).annotateMerge(
      named("v2.session.context", "Get session context", "Retrieve the messages from the latest compaction on."),
    ),
    HttpApiEndpoint.get("session.history", `${one}/history`, {
      params,
      query: { limit: optional(limitUpTo(100)), after: optional(QueryCount) },
      success: Struct({ data: Schema.Array(SessionEvent.Durable), hasMore: Boolean }).annotate({
        identifier: "SessionHistory",
      }),
      error,
    }).annotateMerge(
      named("v2.session.history", "Get session history", "Read one page of durable events after a sequence number."),
    ),
    HttpApiEndpoint.get("session.events", `${one}/event`, {
      params,
      query: { after: optional(QueryCount) },
      success: EventStream,
      error,
    }).annotateMerge(
      named(
        "v2.session.events",
        "Subscribe to session events",
        "Replay durable events after a sequence number, then continue with new ones.",
      ),
    ),
    HttpApiEndpoint.post("session.interrupt", `${one}/interrupt`, { params, error }).annotateMerge(
      named("v2.session.interrupt", "Interrupt session execution", "End the work on a session and wait for its end."),
    ),
    HttpApiEndpoint.get("session.message", `${one}/message/:messageID`, {
      params: { ...params, messageID: SessionMessage.ID },
      success: answer(SessionMessage.Message),
      error: [SessionNotFoundError, MessageNotFoundError],
    }).annotateMerge(named("v2.session.message", "Get session message", "Retrieve one message of a session.")),
  )
  .middleware(SessionLocationMiddleware)
  // These are about no session in particular.
  .add(
    HttpApiEndpoint.get("session.list", root, {
      query: SessionsQuery,
      success: Struct({ data: Schema.Array(Info), cursor: Cursors }).annotate({ identifier: "SessionsResponse" }),
      error: InvalidCursorError,
    }).annotateMerge(named("v2.session.list", "List sessions", "Retrieve sessions, the newest first, page by page.")),
    HttpApiEndpoint.post("session.create", root, {
      payload: Struct({
        id: optional(SessionID),
        agent: optional(AgentID),
        model: optional(ModelV2.Ref),
        location: optional(Location.Ref),
      }),
      success: answer(Info),
    }).annotateMerge(named("v2.session.create", "Create session", "Create a session at the requested location.")),
    HttpApiEndpoint.get("session.active", `${root}/active`, {
      success: answer(Schema.Record(SessionID, SessionActive)),
    }).annotateMerge(
      named("v2.session.active", "List active sessions", "Retrieve the sessions that this server works on."),
    ),
  )
  .annotateMerge(OpenApi.annotations({ title: "sessions", description: "Experimental session routes." })) {}
