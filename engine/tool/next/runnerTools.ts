/** The tools of agents of the newer generation. Each is offered where its node is built; a new one is a line here. */
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import * as ApplyPatchTool from "./ApplyPatchTool.ts"
import * as BashTool from "./BashTool.ts"
import * as EditTool from "./EditTool.ts"
import * as GlobTool from "./GlobTool.ts"
import * as GrepTool from "./GrepTool.ts"
import * as QuestionTool from "./QuestionTool.ts"
import * as ReadTool from "./ReadTool.ts"
import * as SkillTool from "./SkillTool.ts"
import * as TodoWriteTool from "./TodoWriteTool.ts"
import * as WebFetchTool from "./WebFetchTool.ts"
import * as WebSearchTool from "./WebSearchTool.ts"
import * as WriteTool from "./WriteTool.ts"

export const runnerTools = LayerNode.group([
  BashTool.node,
  ReadTool.node,
  WriteTool.node,
  EditTool.node,
  ApplyPatchTool.node,
  GlobTool.node,
  GrepTool.node,
  WebFetchTool.node,
  WebSearchTool.node,
  SkillTool.node,
  TodoWriteTool.node,
  QuestionTool.node,
])
