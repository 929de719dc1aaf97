import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import { BadRequest } from "effect/http-api/HttpApiError"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import * as EventV2 from "../../../foundation/event/EventV2.ts"
import { SessionID } from "../../../foundation/identifier/SessionID.ts"
import { NonNegativeInt } from "../../../foundation/wholeNumbers.ts"
import { InstanceContextMiddleware } from "../../instance/InstanceContext.ts"
import { WorkspaceRoutingQueryFields } from "../../instance/requestLocation.ts"
import { described, named } from "../endpoint.ts"

const { NonEmptyArray, Record, String, Struct, Unknown } = Schema

const query = WorkspaceRoutingQueryFields

const event = { id: EventV2.ID, seq: NonNegativeInt, type: String, data: Record(String, Unknown) }
const ReplayPayload = Struct({ directory: String, events: NonEmptyArray(Struct({ ...event, aggregateID: String })) })
const SessionPayload = Struct({ sessionID: SessionID })

export class SyncGroup extends HttpApiGroup.make("sync")
  .add(
    HttpApiEndpoint.post("start", "/sync/start", {
      query,
      success: described(Schema.Boolean, "Workspace sync started"),
    }).annotateMerge(
      named(
        "sync.start",
        "Start workspace sync",
        "Start sync loops for workspaces in the current project that have active sessions.",
      ),
    ),
    HttpApiEndpoint.post("replay", "/sync/replay", {
      query,
      payload: ReplayPayload,
      success: described(Struct({ sessionID: String }), "Replayed sync events"),
      error: BadRequest,
    }).annotateMerge(named("sync.replay", "Replay sync events", "Validate and replay a complete sync event history.")),
    HttpApiEndpoint.post("steal", "/sync/steal", {
      query,
      payload: SessionPayload,
      success: described(SessionPayload, "Session stolen into workspace"),
      error: BadRequest,
    }).annotateMerge(
      named(
        "sync.steal",
        "Steal session into workspace",
        "Update a session to belong to the current workspace through the sync event system.",
      ),
    ),
    HttpApiEndpoint.post("history", "/sync/history", {
      query,
      payload: Record(String, NonNegativeInt),
      success: described(Schema.Array(Struct({ ...event, aggregate_id: String })), "Sync events"),
      error: BadRequest,
    }).annotateMerge(
      named(
        "sync.history.list",
        "List sync events",
        "List sync events for the sessions of the current project and workspace. Keys are aggregate IDs the client already knows about, values are the last known sequence ID. Events with seq > value are returned for those aggregates. Aggregates not listed in the input get their full history.",
      ),
    ),
  )
  .middleware(InstanceContextMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "sync", description: "Experimental HttpApi sync routes." })) {}
