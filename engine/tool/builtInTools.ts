/** The tools that come with the engine, in the order in which models hear of them. A new one is a line here. */
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as Database from "../foundation/database/Database.ts"
import * as ChildProcessSpawner from "../foundation/process/ChildProcessSpawner.ts"
import { httpClient } from "../foundation/service/LayerNodePlatform.ts"
import * as Instruction from "../agent/Instruction.ts"
import * as Ripgrep from "../file/ripgrep/Ripgrep.ts"
import * as Skill from "../file/skill/Skill.ts"
import * as LSP from "../lsp/LSP.ts"
import * as MCP from "../mcp/MCP.ts"
import * as Plugin from "../plugin/Plugin.ts"
import * as Provider from "../provider/Provider.ts"
import * as BackgroundJob from "../session/BackgroundJob.ts"
import * as Question from "../session/Question.ts"
import * as Session from "../session/Session.ts"
import * as SessionTodo from "../session/SessionTodo.ts"
import { ApplyPatchTool } from "./ApplyPatchTool.ts"
import { EditTool } from "./EditTool.ts"
import { RivuZidiTool } from "./code-mode/RivuZidiTool.ts"
import * as FileChanges from "./edit/FileChanges.ts"
import { GlobTool } from "./GlobTool.ts"
import { GrepTool } from "./GrepTool.ts"
import { InvalidTool } from "./InvalidTool.ts"
import { LspTool } from "./LspTool.ts"
import { PlanExitTool } from "./PlanExitTool.ts"
import { QuestionTool } from "./QuestionTool.ts"
import { ReadTool } from "./ReadTool.ts"
import { ShellTool } from "./ShellTool.ts"
import { SkillTool } from "./SkillTool.ts"
import { TaskTool } from "./TaskTool.ts"
import { TodoWriteTool } from "./TodoWriteTool.ts"
import { WebFetchTool } from "./WebFetchTool.ts"
import { WebSearchTool } from "./WebSearchTool.ts"
import { WriteTool } from "./WriteTool.ts"

type Flags = RuntimeFlags.Interface

/**
 * Takes no flags, yet can stand beside the predicates that do, so that isPresent can be called
 * with the flags on each entry alike.
 */
const always = () => true

/**
 * Either condition is enough. With the flag off, the client "cli" still has the tool, while a
 * client whose name isn't in the list needs the flag. Names are compared exactly, so a new client
 * that can show questions has to be added here.
 */
const canAsk = ({ client, enableQuestionTool }: Flags) =>
  enableQuestionTool || ["app", "cli", "desktop"].includes(client)

/**
 * Both conditions must hold, unlike in canAsk: with the flag on, the client "desktop" still goes
 * without the tool, and so does "cli" with the flag off.
 */
const canPlan = ({ client, experimentalPlanMode }: Flags) => experimentalPlanMode && client === "cli"

/**
 * Depends on the flag alone, whatever the client is. Turning it off takes the tool's entry out for
 * that engine, but the list of needed services below is fixed and doesn't shrink with it, so
 * MCP.node and the others stay listed there.
 */
const canScript = ({ experimentalRivuZidi }: Flags) => experimentalRivuZidi

/** Each with the engines that have it. */
export const builtInTools = [
  { tool: InvalidTool, isPresent: always },
  { tool: QuestionTool, isPresent: canAsk },
  { tool: ShellTool, isPresent: always },
  { tool: ReadTool, isPresent: always },
  { tool: GlobTool, isPresent: always },
  { tool: GrepTool, isPresent: always },
  { tool: EditTool, isPresent: always },
  { tool: WriteTool, isPresent: always },
  { tool: TaskTool, isPresent: always },
  { tool: WebFetchTool, isPresent: always },
  { tool: TodoWriteTool, isPresent: always },
  { tool: WebSearchTool, isPresent: always },
  { tool: SkillTool, isPresent: always },
  { tool: ApplyPatchTool, isPresent: always },
  { tool: LspTool, isPresent: ({ experimentalLspTool }: Flags) => experimentalLspTool },
  { tool: PlanExitTool, isPresent: canPlan },
  { tool: RivuZidiTool, isPresent: canScript },
] as const

/** What these tools take. */
export const needed = [
  BackgroundJob.node,
  ChildProcessSpawner.node,
  Database.node,
  FSUtil.node,
  FileChanges.node,
  Instruction.node,
  LSP.node,
  MCP.node,
  Plugin.node,
  Provider.node,
  Question.node,
  Ripgrep.node,
  Session.node,
  SessionTodo.node,
  RuntimeFlags.node,
  Skill.node,
  httpClient,
] as const
