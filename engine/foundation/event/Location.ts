/** Where the engine is at work: a directory and, for a part of a project that has a place of its own, a workspace. */
import { Context, Schema } from "effect"
import { AbsolutePath } from "../database/storedPath.ts"
import { ProjectID } from "../identifier/ProjectID.ts"
import { WorkspaceID } from "../identifier/WorkspaceID.ts"
import { unbound } from "../service/LayerNode.ts"
import { tags } from "../service/Node.ts"
import { optionalOmitted } from "./optionalOmitted.ts"

const place = { directory: AbsolutePath, workspaceID: optionalOmitted(WorkspaceID) }

export const Ref = Schema.Struct(place).annotate({ identifier: "Location.Ref" })
export type Ref = typeof Ref.Type

/** A location with the project that it belongs to. */
export const Info = Schema.Struct({
  ...place,
  project: Schema.Struct({ id: ProjectID, directory: AbsolutePath }),
}).annotate({ identifier: "Location.Info" })
export type Info = typeof Info.Type

export interface Interface extends Info {
  /** Absent where nothing keeps versions. */
  readonly vcs?: { readonly type: "git" } | undefined
}

/** The location that a service was built for. Services of the whole process have none. */
export class Service extends Context.Service<Service, Interface>()("@tessaret/Location") {}

/** Bound anew for every location whose services are built. */
export const node = unbound(Service, tags.values.location)
