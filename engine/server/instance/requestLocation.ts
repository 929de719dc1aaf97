/**
 * Which directory a request means. Whatever happens to a session happens in the session's own; otherwise the address
 * decides, then the header, and the engine's working directory for those that name none.
 */
import { Effect, Schema } from "effect"
import type { HttpServerRequest } from "effect/http/HttpServerRequest"
import { Flag } from "../../foundation/environment/Flag.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import { WorkspaceID } from "../../foundation/identifier/WorkspaceID.ts"
import type { SessionInfo } from "../../session/record/SessionInfo.ts"
import type * as Session from "../../session/Session.ts"
import { InvalidRequestError, notFound } from "../answer/apiErrors.ts"
import { pathOf, searchParamsOf } from "../requestAddress.ts"

/** Every route of an instance takes these two, beside its own. */
export const WorkspaceRoutingQueryFields = {
  directory: Schema.optional(Schema.String),
  workspace: Schema.optional(Schema.String),
}

export interface RequestLocation {
  readonly directory: string
  readonly workspaceID: string | undefined
}

const DIRECTORY_HEADER = "x-tessaret-directory"

const sessionRoute = /^\/(?:experimental\/)?session\/([^/]+)/

/** The session that a path leads to. */
export const sessionIn = (url: string): string | undefined => {
  const path = pathOf(url)
  const [, id] = sessionRoute.exec(path) ?? []
  const isOther = path === "/session/status" || (path.startsWith("/experimental/") && !path.endsWith("/background"))
  return isOther ? undefined : id
}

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

const isSessionID = Schema.is(SessionID)
const isWorkspaceID = Schema.is(WorkspaceID)

const workspaceOf = Effect.fnUntraced(function* (url: string, session: SessionInfo | undefined) {
  const served = Flag.TESSARET_WORKSPACE_ID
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

/** A session that doesn't exist is the route's affair; one that can't be read is a failure. */
const findSession = (sessions: Session.Interface, url: string) => {
  const id = sessionIn(url)
  if (id === undefined || !isSessionID(id)) return Effect.undefined
  return Effect.catchTag(sessions.get(id), "NotFoundError", () => Effect.undefined)
}

export const requestLocation = Effect.fnUntraced(function* (sessions: Session.Interface, request: HttpServerRequest) {
  const session = yield* findSession(sessions, request.url)
  const location: RequestLocation = {
    directory: session?.directory || requestedDirectory(request),
    workspaceID: yield* workspaceOf(request.url, session),
  }
  return location
})
