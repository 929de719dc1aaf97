/** Where the engine is at work: a directory and, for a part of a project that has a place of its own, a workspace. */
import { Context, Schema } from "effect"
import { AbsolutePath } from "../database/storedPath.ts"
import { identifierSchema } from "../identifier/identifierSchema.ts"
import { optionalOmitted } from "./optionalOmitted.ts"

export const Ref = Schema.Struct({
  directory: AbsolutePath,
  workspaceID: optionalOmitted(identifierSchema("wrk", "WorkspaceV2.ID")),
}).annotate({ identifier: "Location.Ref" })
export type Ref = typeof Ref.Type

/** The location that a service was built for. Services of the whole process have none. */
export class Service extends Context.Service<Service, Ref>()("@tessaret/Location") {}
