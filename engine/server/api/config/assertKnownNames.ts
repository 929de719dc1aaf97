import { Effect } from "effect"
import type { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as ConfigParse from "../../../config/ConfigParse.ts"
import * as ConfigV1 from "../../../config/document/ConfigV1.ts"

/** A misspelt setting changes nothing. The decoded body no longer tells of it. */
export const assertKnownNames = ({ json }: HttpServerRequest) =>
  Effect.map(Effect.orDie(json), (body) => ConfigParse.schema(ConfigV1.Info, body, "the request"))
