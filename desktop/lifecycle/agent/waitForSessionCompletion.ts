import type { AgentSessionEvent } from "@vantelo/contracts/agentEvents"
import { LastReply } from "./LastReply.ts"

/** The model's output limit cut its answer off before the tool that should have ended the turn was through. */
export class AgentSessionOutputTruncatedError extends Error {
  override readonly name = "AgentSessionOutputTruncatedError"
  readonly terminalTool: string

  constructor(terminalTool: string) {
    super(`The model's output was cut off before ${terminalTool} completed`)
    this.terminalTool = terminalTool
  }
}

/** The model has only said something. */
export class AgentSessionWithoutCallError extends Error {
  override readonly name = "AgentSessionWithoutCallError"
  readonly words: string

  constructor(terminalTool: string, words: string) {
    super(`Tessaret Session ended before terminal Tool completed: ${terminalTool}`)
    this.words = words
  }
}

/** The model has called tools in vain as often as its turn allows. */
export class AgentSessionFailedToolsError extends Error {
  override readonly name = "AgentSessionFailedToolsError"
}

export interface BoundedTurn {
  readonly sessionId: string
  /** So many failed calls, of whichever tools, end the turn. */
  readonly maxToolFailures?: number | undefined
  /** Only its success makes the turn a success. */
  readonly terminalTool?: string | undefined
  readonly onEvent?: (event: AgentSessionEvent) => void | Promise<void>
}

/** Resolves when the session has done what its prompt asked for, and fails as soon as it is clear that it won't. */
export const waitForSessionCompletion = async (
  events: AsyncIterable<AgentSessionEvent>,
  turn: BoundedTurn,
): Promise<void> => {
  const judge = createJudge(turn)
  for await (const event of events) {
    if (!("sessionId" in event) || event.sessionId !== turn.sessionId) continue
    await turn.onEvent?.(event)
    if (judge(event)) return
  }
  throw new Error("Tessaret event stream ended before the Session completed")
}

/** Answers whether the event ends the turn well, and throws when it ends it badly. */
const createJudge = ({ terminalTool, maxToolFailures = Infinity }: BoundedTurn) => {
  let failures = 0
  let started = false
  let hasCalled = false
  const reply = new LastReply()
  let terminal: { readonly done: boolean; readonly error?: string } = { done: terminalTool === undefined }

  const failed = ({ tool, error }: Extract<AgentSessionEvent, { type: "tool.failed" }>) => {
    if (tool === terminalTool && !terminal.done) terminal = { done: false, error }
    failures++
    if (failures < maxToolFailures) return
    const message = `Tessaret Session reached ${maxToolFailures} failed Tool attempts: ${tool}: ${error}`
    throw new AgentSessionFailedToolsError(message)
  }

  const idle = () => {
    if (!started || terminal.done) return started
    if (!hasCalled) throw new AgentSessionWithoutCallError(terminalTool ?? "", reply.words)
    throw new Error(
      terminal.error
        ? `Tessaret Session terminal Tool failed: ${terminalTool}: ${terminal.error}`
        : `Tessaret Session ended before terminal Tool completed: ${terminalTool}`,
    )
  }

  return (event: AgentSessionEvent): boolean => {
    reply.heard(event)
    // An idle session may be the one of the turn before.
    if (event.type === "session.idle") return idle()
    if (event.type !== "session.created") started = true
    if (event.type === "tool.started" || event.type === "tool.failed") hasCalled = true
    if (event.type === "session.error") throw new Error(event.error)
    if (event.type === "permission.requested") {
      throw new Error(`Tessaret Session requires unsupported permission: ${event.permission}`)
    }
    if (event.type === "tool.failed") failed(event)
    if (event.type === "tool.completed" && event.tool === terminalTool) terminal = { done: true }
    if (event.type === "turn.completed" && event.finishReason === "length" && !terminal.done) {
      throw new AgentSessionOutputTruncatedError(terminalTool ?? "")
    }
    return false
  }
}
