import type { AgentSessionEvent } from "@vantelo/contracts/agentEvents"
import { VanteloWorkflowExecutionError } from "../workflow/VanteloWorkflowExecutionError.ts"
import { agentToolFailureCode, missingCallCode, sessionFailureCode } from "./agentFailures.ts"
import { LastReply } from "./LastReply.ts"

/** The model's output limit cut its answer off before the tool that should have ended the turn was through. */
export class AgentSessionOutputTruncatedError extends VanteloWorkflowExecutionError {
  override readonly name = "AgentSessionOutputTruncatedError"

  constructor(terminalTool: string) {
    super("MODEL_OUTPUT_INVALID", `The model's output was cut off before ${terminalTool} completed`)
  }
}

/** The model has only said something. Its words are the reason, if there are any. */
export class AgentSessionWithoutCallError extends VanteloWorkflowExecutionError {
  override readonly name = "AgentSessionWithoutCallError"

  constructor(terminalTool: string, words: string) {
    super(missingCallCode(words), words || endedEarly(terminalTool))
  }
}

const endedEarly = (terminalTool: string) => `Tessaret Session ended before terminal Tool completed: ${terminalTool}`

export interface BoundedTurn {
  readonly sessionId: string
  /** So many failed calls, of whichever tools, end the turn. */
  readonly maxToolFailures?: number | undefined
  /** Only its success makes the turn a success, which is over as soon as the answer with that call is. */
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
  throw failed("SESSION_DISCONNECTED", "Tessaret event stream ended before the Session completed")
}

const failed = (failureCode: string, message: string) => new VanteloWorkflowExecutionError(failureCode, message)

/** Answers whether the event ends the turn well, and throws when it ends it badly. */
const createJudge = ({ terminalTool = "", maxToolFailures = Infinity }: BoundedTurn) => {
  let failures = 0
  let started = false
  let hasCalled = false
  const reply = new LastReply()
  let terminal: { readonly done: boolean; readonly error?: string } = { done: terminalTool === "" }

  const countFailure = ({ tool, error }: Extract<AgentSessionEvent, { type: "tool.failed" }>) => {
    if (tool === terminalTool && !terminal.done) terminal = { done: false, error }
    failures++
    if (failures < maxToolFailures) return
    const message = `Tessaret Session reached ${maxToolFailures} failed Tool attempts: ${tool}: ${error}`
    throw failed(agentToolFailureCode(error), message)
  }

  const idle = () => {
    if (!started || terminal.done) return started
    if (!hasCalled) throw new AgentSessionWithoutCallError(terminalTool, reply.words)
    const { error } = terminal
    if (!error) throw failed("SESSION_DISCONNECTED", endedEarly(terminalTool))
    throw failed(agentToolFailureCode(error), `Tessaret Session terminal Tool failed: ${terminalTool}: ${error}`)
  }

  return (event: AgentSessionEvent): boolean => {
    reply.heard(event)
    // An idle session may be the one of the turn before.
    if (event.type === "session.idle") return idle()
    if (event.type !== "session.created") started = true
    if (event.type === "tool.started" || event.type === "tool.failed") hasCalled = true
    if (event.type === "session.error") throw failed(sessionFailureCode(event), event.error)
    if (event.type === "permission.requested") {
      const message = `Tessaret Session requires unsupported permission: ${event.permission}`
      throw failed("REQUIRED_CONFIRMATION_MISSING", message)
    }
    if (event.type === "tool.failed") countFailure(event)
    if (event.type === "tool.completed" && event.tool === terminalTool) terminal = { done: true }
    if (event.type === "turn.completed" && event.finishReason === "length" && !terminal.done) {
      throw new AgentSessionOutputTruncatedError(terminalTool)
    }
    return terminalTool !== "" && event.type === "turn.completed" && terminal.done
  }
}
