/*
 * Connects the instance routes to the services that hold the answers. The services are taken once
 * while the group is built; which directory a call is about comes from the instance context of the
 * request, not from an argument. Most handlers pass a service's result on unchanged, and the
 * schemas of the group encode it.
 */
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Agent from "../../../agent/Agent.ts"
import * as Skill from "../../../file/skill/Skill.ts"
import * as Global from "../../../foundation/environment/Global.ts"
import * as InstanceState from "../../../foundation/instance/InstanceState.ts"
import * as Vcs from "../../../git/Vcs.ts"
import * as InstanceStore from "../../../project/InstanceStore.ts"
import * as Command from "../../../loop/command/Command.ts"
import * as Format from "../../../lsp/Format.ts"
import * as LSP from "../../../lsp/LSP.ts"
import { VcsApplyError } from "../../answer/apiErrors.ts"
import { markInstanceForDisposal } from "../../instance/afterResponse.ts"
import { InstanceApi } from "../InstanceApi.ts"

export const instanceHandlers = HttpApiBuilder.group(
  InstanceApi,
  "instance",
  Effect.fnUntraced(function* (handlers) {
    // Taken here and not in the handlers, so a missing service shows when the server is put
    // together and not at the first request.
    const agents = yield* Agent.Service
    const commands = yield* Command.Service
    const directories = yield* Global.Service
    const formatters = yield* Format.Service
    const instances = yield* InstanceStore.Service
    const servers = yield* LSP.Service
    const skills = yield* Skill.Service
    const vcs = yield* Vcs.Service

    // `dispose` just marks the instance and answers true, so the client is not kept waiting for
    // the closing. The two branches in `vcs` are looked up side by side. `vcsApply` rewraps its
    // failure because only the declared `VcsApplyError` can be encoded for the client.
    return handlers.handleAll({
      dispose: Effect.fn("InstanceHttpApi.dispose")(() => Effect.as(markInstanceForDisposal(instances), true)),
      path: Effect.fn("InstanceHttpApi.path")(function* () {
        const { home, state, config } = directories
        // Read within the handler, since it differs from request to request.
        const { worktree, directory } = yield* InstanceState.context
        return { home, state, config, worktree, directory }
      }),
      vcs: Effect.fn("InstanceHttpApi.vcs")(() =>
        Effect.all({ branch: vcs.branch(), default_branch: vcs.defaultBranch() }, { concurrency: "unbounded" }),
      ),
      vcsStatus: Effect.fn("InstanceHttpApi.vcsStatus")(() => vcs.status()),
      vcsDiff: Effect.fn("InstanceHttpApi.vcsDiff")(({ query: { mode, context } }) => vcs.diff(mode, { context })),
      vcsDiffRaw: Effect.fn("InstanceHttpApi.vcsDiffRaw")(() => vcs.diffRaw()),
      vcsApply: Effect.fn("InstanceHttpApi.vcsApply")(({ payload }) =>
        Effect.mapError(vcs.apply(payload), ({ message, reason }) => new VcsApplyError({ data: { message, reason } })),
      ),
      command: Effect.fn("InstanceHttpApi.command")(() => commands.list()),
      agent: Effect.fn("InstanceHttpApi.agent")(() => agents.list()),
      skill: Effect.fn("InstanceHttpApi.skill")(() => skills.all()),
      lsp: Effect.fn("InstanceHttpApi.lsp")(() => servers.status()),
      formatter: Effect.fn("InstanceHttpApi.formatter")(() => formatters.status()),
    })
  }),
)
