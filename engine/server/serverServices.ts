/** The services that answer requests. */
import * as Agent from "../agent/Agent.ts"
import * as Account from "../auth/Account.ts"
import * as ProviderAuth from "../auth/ProviderAuth.ts"
import * as Config from "../config/Config.ts"
import * as Ripgrep from "../file/ripgrep/Ripgrep.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as LocationServiceMap from "../project/LocationServiceMap.ts"
import * as Skill from "../file/skill/Skill.ts"
import * as Auth from "../foundation/credential/Auth.ts"
import * as Database from "../foundation/database/Database.ts"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import * as Global from "../foundation/environment/Global.ts"
import * as EventV2 from "../foundation/event/EventV2.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { httpClient } from "../foundation/service/LayerNodePlatform.ts"
import * as Vcs from "../git/Vcs.ts"
import * as Format from "../lsp/Format.ts"
import * as LSP from "../lsp/LSP.ts"
import * as SessionCompaction from "../loop/compaction/SessionCompaction.ts"
import * as ProjectCopyName from "../loop/ProjectCopyName.ts"
import * as SessionPrompt from "../loop/SessionPrompt.ts"
import * as Command from "../loop/command/Command.ts"
import * as SessionSummary from "../loop/SessionSummary.ts"
import * as SessionRevert from "../loop/SessionRevert.ts"
import * as SessionShare from "../share/SessionShare.ts"
import * as ToolRegistry from "../tool/ToolRegistry.ts"
import * as MCP from "../mcp/MCP.ts"
import * as PermissionSaved from "../permission/next/PermissionSaved.ts"
import * as Plugin from "../plugin/Plugin.ts"
import * as Installation from "../package/installation/Installation.ts"
import * as Permission from "../permission/Permission.ts"
import * as InstanceStore from "../project/InstanceStore.ts"
import * as Project from "../project/Project.ts"
import * as ProjectV2 from "../project/ProjectV2.ts"
import * as Catalux from "../provider/catalog/Catalux.ts"
import * as Worktree from "../project/worktree/Worktree.ts"
import * as TuiControl from "./api/tui/TuiControl.ts"
import * as Workspace from "../share/workspace/Workspace.ts"
import * as ConnectTickets from "./access/ConnectTickets.ts"
import * as Provider from "../provider/Provider.ts"
import * as BackgroundJob from "../session/BackgroundJob.ts"
import * as MoveSession from "../session/next/MoveSession.ts"
import * as SessionExecution from "../session/next/SessionExecution.ts"
import * as SessionStore from "../session/next/SessionStore.ts"
import * as V2Session from "../session/next/V2Session.ts"
import * as Question from "../session/Question.ts"
import * as Session from "../session/Session.ts"
import * as SessionRunState from "../session/SessionRunState.ts"
import * as SessionStatus from "../session/SessionStatus.ts"
import * as SessionTodo from "../session/SessionTodo.ts"

/**
 * One node for each service, except that `httpClient` is imported as a node itself. The routes
 * take Database, ConnectTickets, RuntimeFlags and the HTTP client from their context, so these
 * have to stay in the list even though no handler module names them in `routes`. Similar names are
 * separate services with separate nodes, as with Project and ProjectV2 or Session and V2Session,
 * and one doesn't stand in for the other. ServerLife and the WebSocket tracker are left out on
 * purpose of scope: `listenOn` makes new ones for each server, whereas a node here is shared by
 * whatever uses the group.
 */
export const serverServices = LayerNode.group([
  Account.node,
  Agent.node,
  Auth.node,
  BackgroundJob.node,
  Catalux.node,
  Command.node,
  Config.node,
  ConnectTickets.node,
  Database.node,
  EventV2.node,
  EventV2Bridge.node,
  FSUtil.node,
  Format.node,
  Global.node,
  httpClient,
  Installation.node,
  InstanceStore.node,
  LSP.node,
  LocationServiceMap.node,
  MCP.node,
  MoveSession.node,
  Permission.node,
  PermissionSaved.node,
  Plugin.node,
  Project.node,
  ProjectCopyName.node,
  ProjectV2.node,
  Provider.node,
  ProviderAuth.node,
  Question.node,
  Ripgrep.node,
  RuntimeFlags.node,
  Session.node,
  SessionCompaction.node,
  SessionPrompt.node,
  SessionRevert.node,
  SessionExecution.node,
  SessionRunState.node,
  SessionShare.node,
  SessionStatus.node,
  SessionStore.node,
  SessionSummary.node,
  SessionTodo.node,
  Skill.node,
  ToolRegistry.node,
  V2Session.node,
  Vcs.node,
  TuiControl.node,
  Workspace.node,
  Worktree.node,
])
