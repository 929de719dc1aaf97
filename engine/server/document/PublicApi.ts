/*
 * Joins the server's route groups into one API and derives the published OpenAPI document from it.
 * The event records are registered as additional schemas, because matchLegacyOpenApi points the
 * answers of the event streams at components by name.
 */
import * as HttpApi from "effect/http-api/HttpApi"
import * as OpenApi from "effect/http-api/OpenApi"
import * as SessionEvent from "../../session/next/SessionEvent.ts"
import { EventApi } from "../api/event/EventApi.ts"
import { InstanceApi } from "../api/InstanceApi.ts"
import { PtyConnectApi } from "../api/pty/PtyApi.ts"
import { RootApi } from "../api/RootApi.ts"
import { ServerApi } from "../api/next/ServerApi.ts"
import type { OpenApiDocument } from "./Components.ts"
import { EventRecord, GlobalEventRecord, V2EventRecord } from "./eventSchemas.ts"
import { matchLegacyOpenApi } from "./matchLegacyOpenApi.ts"

/** Everything that the server answers, for its document. */
export class PublicApi extends HttpApi.make("tessaret")
  .addHttpApi(RootApi)
  .addHttpApi(EventApi)
  .addHttpApi(InstanceApi)
  .addHttpApi(PtyConnectApi)
  .addHttpApi(ServerApi)
  .annotate(HttpApi.AdditionalSchemas, [EventRecord, GlobalEventRecord, V2EventRecord, SessionEvent.Durable])
  .annotateMerge(
    OpenApi.annotations({
      title: "tessaret",
      version: "1.0.0",
      description: "tessaret api",
      // The document is changed in place and the same object comes back; the casts only bridge two
      // descriptions of one structure.
      transform: (document) => matchLegacyOpenApi(document as unknown as OpenApiDocument) as Record<string, unknown>,
    }),
  ) {}

/**
 * Generation starts at the call, not at the import.
 */
export const openapi = () => OpenApi.fromApi(PublicApi)
