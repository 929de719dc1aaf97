/**
 * Models that run an agent at their provider. They call back for tools and for the user's approval, so each call hands them
 * the means for both.
 */
import type { ToolExecutionOptions } from "ai"
import { Effect, Predicate } from "effect"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import type { Bridge } from "../../foundation/instance/ContextBridge.ts"
import type * as Permission from "../../permission/Permission.ts"
import * as PermissionRequest from "../../permission/PermissionRequest.ts"
import { merge } from "../../permission/PermissionRule.ts"
import * as Wildcard from "../../foundation/Wildcard.ts"
import type { Language } from "../../provider/client/Client.ts"
import type { Prepared } from "./LLMRequestPrep.ts"
import type { StreamInput } from "./StreamInput.ts"

interface ToolAnswer {
  readonly result: string
  readonly error?: string
  readonly metadata?: unknown
  readonly title?: unknown
}

interface ApprovalTool {
  readonly name: string
  readonly args: string
}

type WorkflowModel = Language & {
  sessionID: string
  systemPrompt: string | null
  sessionPreapprovedTools: Array<string>
  toolExecutor: ((name: string, args: string, requestID: string) => Promise<ToolAnswer>) | null
  approvalHandler: ((tools: ReadonlyArray<ApprovalTool>) => Promise<{ readonly approved: boolean }>) | null
}

export const isWorkflowModel = (language: Language): language is WorkflowModel => "sessionPreapprovedTools" in language

interface Call {
  readonly language: WorkflowModel
  readonly input: StreamInput
  readonly request: Prepared
  readonly abort: AbortSignal
  readonly permissions: Permission.Interface
  readonly bridge: Bridge<never>
}

const answerOf = (value: unknown): ToolAnswer => {
  if (typeof value === "string") return { result: value }
  if (!Predicate.isObject(value)) return { result: JSON.stringify(value) ?? "" }
  const { output, metadata, title } = value as Readonly<Record<string, unknown>>
  return { result: typeof output === "string" ? output : JSON.stringify(value), metadata, title }
}

const executeTool =
  ({ input, request, abort }: Call) =>
  async (name: string, args: string, requestID: string): Promise<ToolAnswer> => {
    const execute = Object.hasOwn(request.tools, name) ? request.tools[name]?.execute : undefined
    if (!execute) return { result: "", error: `Unknown tool: ${name}` }
    try {
      const options = { toolCallId: requestID, messages: [...input.messages], abortSignal: abort, isAdmitted: true }
      return answerOf(await execute(JSON.parse(args), options as unknown as ToolExecutionOptions<never>))
    } catch (error) {
      return { result: "", error: errorMessage(error) }
    }
  }

const subjectOf = (args: string): unknown => {
  try {
    const { title, name } = JSON.parse(args)
    return title ?? name
  } catch {
    return undefined
  }
}

/** What the user is asked about. */
const patternOf = ({ name, args }: ApprovalTool): string => {
  const subject = subjectOf(args)
  return subject ? `${name}: ${String(subject)}` : name
}

/** Asks the user once for each set of tools. */
const askForApproval = ({ input, permissions, bridge }: Call, language: WorkflowModel) => {
  const approved = new Set<string>()
  return async (tools: ReadonlyArray<ApprovalTool>) => {
    const names = [...new Set(tools.map(({ name }) => name))]
    if (names.every((name) => approved.has(name))) return { approved: true }
    const patterns = [...new Set(tools.map(patternOf))]
    const question = permissions.ask({
      id: PermissionRequest.ID.ascending(),
      sessionID: input.sessionID,
      permission: "workflow_tool_approval",
      patterns,
      metadata: { tools },
      always: patterns,
      ruleset: [],
    })
    const isGranted = await bridge.promise(
      question.pipe(
        Effect.as(true),
        Effect.catchCause(() => Effect.succeed(false)),
      ),
    )
    if (isGranted) {
      for (const name of names) approved.add(name)
      language.sessionPreapprovedTools = [...language.sessionPreapprovedTools, ...names]
    }
    return { approved: isGranted }
  }
}

/** The model object is shared by all sessions, so the call's settings stand on one of its own, laid over it. */
export const directWorkflow = (call: Call): Language => {
  const { input, request } = call
  const language: WorkflowModel = Object.create(call.language)
  const rules = merge(input.agent.permission, input.permission ?? [])
  const isAsked = (tool: string) =>
    rules.findLast(({ permission }) => Wildcard.match(tool, permission))?.action === "ask"
  return Object.assign(language, {
    sessionID: input.sessionID,
    systemPrompt: request.system.join("\n"),
    sessionPreapprovedTools: Object.keys(request.tools).filter((tool) => !isAsked(tool)),
    toolExecutor: executeTool(call),
    approvalHandler: askForApproval(call, language),
  })
}
