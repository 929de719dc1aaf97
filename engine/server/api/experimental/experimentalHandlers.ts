import { Effect } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { BadRequest, InternalServerError } from "effect/http-api/HttpApiError"
import * as Agent from "../../../agent/Agent.ts"
import * as Account from "../../../auth/Account.ts"
import * as Config from "../../../config/Config.ts"
import * as RuntimeFlags from "../../../foundation/environment/RuntimeFlags.ts"
import { ProjectID } from "../../../foundation/identifier/ProjectID.ts"
import type { SessionID } from "../../../foundation/identifier/SessionID.ts"
import * as InstanceState from "../../../foundation/instance/InstanceState.ts"
import * as MCP from "../../../mcp/MCP.ts"
import * as Project from "../../../project/Project.ts"
import * as Worktree from "../../../project/worktree/Worktree.ts"
import * as BackgroundJob from "../../../session/BackgroundJob.ts"
import * as Session from "../../../session/Session.ts"
import * as ToolJsonSchema from "../../../tool/ToolJsonSchema.ts"
import { WorktreeError } from "../../answer/apiErrors.ts"
import { searchParamsOf } from "../../requestAddress.ts"
import { bodyOf } from "../bodyOf.ts"
import { InstanceApi } from "../InstanceApi.ts"
import * as ToolRegistry from "../../../tool/ToolRegistry.ts"

/** The session waits for this job. */
const isAwaitedBy =
  (sessionID: SessionID) =>
  ({ type, status, metadata = {} }: BackgroundJob.Info) =>
    type === "task" &&
    status === "running" &&
    metadata["parentSessionId"] === sessionID &&
    metadata["background"] !== true

const worktreeError = ({ _tag: name, message }: { readonly _tag: WorktreeError["name"]; readonly message: string }) =>
  new WorktreeError({ name, data: { message } })

export const experimentalHandlers = HttpApiBuilder.group(
  InstanceApi,
  "experimental",
  Effect.fnUntraced(function* (handlers) {
    const accounts = yield* Account.Service
    const agents = yield* Agent.Service
    const config = yield* Config.Service
    const flags = yield* RuntimeFlags.Service
    const jobs = yield* BackgroundJob.Service
    const registry = yield* ToolRegistry.Service
    const servers = yield* MCP.Service
    const projects = yield* Project.Service
    const sessions = yield* Session.Service
    const worktrees = yield* Worktree.Service

    return handlers
      .handleRaw(
        "worktreeCreate",
        Effect.fn("ExperimentalHttpApi.worktreeCreate")(function* ({ request }) {
          const input = yield* bodyOf(request, Worktree.CreateInput)
          return yield* Effect.mapError(worktrees.create(input), worktreeError)
        }),
      )
      .handleAll({
        capabilities: Effect.fn("ExperimentalHttpApi.capabilities")(() =>
          Effect.succeed({ backgroundSubagents: flags.experimentalBackgroundSubagents }),
        ),
        console: Effect.fn("ExperimentalHttpApi.console")(function* () {
          const all = Effect.mapError(accounts.orgsByAccount(), () => new InternalServerError())
          const [state, known] = yield* Effect.all([config.getConsoleState(), all], { concurrency: "unbounded" })
          const { consoleManagedProviders, activeOrgName } = state
          const switchableOrgCount = known.reduce((count, { orgs }) => count + orgs.length, 0)
          return { consoleManagedProviders, ...(activeOrgName && { activeOrgName }), switchableOrgCount }
        }),
        consoleOrgs: Effect.fn("ExperimentalHttpApi.consoleOrgs")(function* () {
          const [known, active] = yield* Effect.mapError(
            Effect.all([accounts.orgsByAccount(), accounts.active()], { concurrency: "unbounded" }),
            () => new InternalServerError(),
          )
          const options = known.flatMap(({ account: { id, email, url }, orgs }) =>
            orgs.map((org) => ({
              accountID: id,
              accountEmail: email,
              accountUrl: url,
              orgID: org.id,
              orgName: org.name,
              active: active?.id === id && active.active_org_id === org.id,
            })),
          )
          return { orgs: options }
        }),
        consoleSwitch: Effect.fn("ExperimentalHttpApi.consoleSwitch")(({ payload: { accountID, orgID } }) =>
          accounts.use(accountID, orgID).pipe(
            Effect.mapError(() => new BadRequest()),
            Effect.as(true),
          ),
        ),
        tool: Effect.fn("ExperimentalHttpApi.tool")(function* ({ query: { provider, model } }) {
          const agent = yield* agents.defaultInfo()
          const tools = yield* registry.tools({ providerID: provider, modelID: model, agent })
          return tools.map((tool) => {
            const { id, description } = tool
            return { id, description, parameters: ToolJsonSchema.fromTool(tool) }
          })
        }),
        resource: Effect.fn("ExperimentalHttpApi.resource")(() => servers.resources()),
        toolIDs: Effect.fn("ExperimentalHttpApi.toolIDs")(() => registry.ids()),
        worktree: Effect.fn("ExperimentalHttpApi.worktree")(function* () {
          const { project } = yield* InstanceState.context
          return yield* projects.sandboxes(ProjectID.make(project.id))
        }),
        worktreeRemove: Effect.fn("ExperimentalHttpApi.worktreeRemove")(({ payload }) =>
          Effect.mapError(worktrees.remove(payload), worktreeError),
        ),
        worktreeReset: Effect.fn("ExperimentalHttpApi.worktreeReset")(({ payload }) =>
          Effect.mapError(worktrees.reset(payload), worktreeError),
        ),
        session: Effect.fn("ExperimentalHttpApi.session")(function* ({ query, request }) {
          const { roots, start, cursor, search, limit = 100, archived } = query
          const directory = searchParamsOf(request.url).has("directory") ? yield* InstanceState.directory : undefined
          // One more tells whether there is a next page.
          const found = yield* sessions.listGlobal({
            directory,
            roots,
            start,
            cursor,
            search,
            archived,
            limit: limit + 1,
          })
          const page = found.slice(0, limit)
          const last = found.length > page.length ? page.at(-1) : undefined
          return last
            ? HttpServerResponse.jsonUnsafe(page, { headers: { "x-next-cursor": `${last.time.updated}` } })
            : page
        }),
        sessionBackground: Effect.fn("ExperimentalHttpApi.sessionBackground")(function* ({ params: { sessionID } }) {
          if (!flags.experimentalBackgroundSubagents) return false
          const awaited = (yield* jobs.list()).filter(isAwaitedBy(sessionID))
          const promoted = yield* Effect.forEach(awaited, ({ id }) => jobs.promote(id), { concurrency: "unbounded" })
          return promoted.some((job) => job !== undefined)
        }),
      })
  }),
)
