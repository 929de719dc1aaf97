/**
 * Which directory a request means. Whatever happens to a session happens in the session's own; otherwise the address
 * decides, then the header, and the engine's working directory for those that name none.
 */
import { isAbsolute } from "node:path"
import { Config, Effect, Option, Schema } from "effect"
import * as HttpRouter from "effect/http/HttpRouter"
import type { HttpServerRequest } from "effect/http/HttpServerRequest"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import { WorkspaceID } from "../../foundation/identifier/WorkspaceID.ts"
import type { SessionInfo } from "../../session/record/SessionInfo.ts"
import type * as Session from "../../session/Session.ts"
import { InvalidRequestError, notFound } from "../answer/apiErrors.ts"
import { searchParamsOf } from "../requestAddress.ts"

/** Every route of an instance takes these two, beside its own. */
export const WorkspaceRoutingQueryFields = {
  directory: Schema.optional(Schema.String),
  workspace: Schema.optional(Schema.String),
}

export interface RequestLocation {
  readonly directory: string
  /** The session that the request is about, if there is one. */
  readonly sessionID: SessionID | undefined
  readonly workspaceID: string | undefined
}

const DIRECTORY_HEADER = "x-tessaret-directory"

/** Clients send it encoded. What isn't, is meant as it stands. */
const decoded = (value: string) => {
  try {
    return decodeURIComponent(value)
  } catch {
    return value
  }
}

export const requestedDirectory = ({ url, headers }: Pick<HttpServerRequest, "url" | "headers">): string =>
  searchParamsOf(url).get("directory") || decoded(headers[DIRECTORY_HEADER] ?? "") || process.cwd()

/** A relative one would mean the client's working directory, which nobody here knows. */
const isPlace = (directory: string) => isAbsolute(directory) && !directory.includes("\0")

export const notDirectory = new InvalidRequestError({
  message: "The directory must be an absolute path to a directory",
  kind: "Query",
  field: "directory",
})

export const forbiddenDirectory = new InvalidRequestError({
  message: "The engine may not read this directory",
  kind: "Query",
  field: "directory",
})

const isSessionID = Schema.is(SessionID)
const isWorkspaceID = Schema.is(WorkspaceID)

/** The one for which this engine was started, if it was started for one. */
export const servedWorkspace = Config.option(Config.String("TESSARET_WORKSPACE_ID")).pipe(
  Config.map((id) => Option.getOrUndefined(id) || undefined),
)

const workspaceOf = Effect.fnUntraced(function* (
  url: string,
  served: string | undefined,
  session: SessionInfo | undefined,
) {
  const wanted = session?.workspaceID ?? (searchParamsOf(url).get("workspace") || undefined)
  if (wanted !== undefined && !isWorkspaceID(wanted)) {
    const message = "Invalid workspace query parameter"
    return yield* new InvalidRequestError({ message, kind: "Query", field: "workspace" })
  }
  // This engine keeps no workspaces yet: it serves the one that it was started for.
  if (wanted !== undefined && served === undefined) {
    return yield* notFound({ message: `Workspace not found: ${wanted}` })
  }
  return served
})

/**
 * The session that the route names. The router reads an address more generously than a pattern here would, as
 * `//Session/id`. A session that doesn't exist is the route's affair; one that can't be read is a failure.
 */
const findSession = Effect.fnUntraced(function* (sessions: Session.Interface) {
  const { sessionID: id } = yield* HttpRouter.params
  if (id === undefined || !isSessionID(id)) return undefined
  return yield* Effect.catchTag(sessions.get(id), "NotFoundError", () => Effect.undefined)
})

export const requestLocation = Effect.fnUntraced(function* (
  sessions: Session.Interface,
  served: string | undefined,
  request: HttpServerRequest,
) {
  const session = yield* findSession(sessions)
  const directory = session?.directory || requestedDirectory(request)
  if (!isPlace(directory)) return yield* notDirectory
  const location: RequestLocation = {
    directory,
    sessionID: session?.id,
    workspaceID: yield* workspaceOf(request.url, served, session),
  }
  return location
})
