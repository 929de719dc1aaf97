import { setTimeout as pause } from "node:timers/promises"
import type { AgentSessionEvent } from "@vantelo/contracts/agentEvents"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { QuickGenerationActivity } from "@vantelo/contracts/quickGeneration"
import { isGoingOn } from "@vantelo/contracts/runOutlook"
import type { AgentSessionPort } from "../agent/createAgentSessionPort.ts"
import { LastReply } from "../agent/LastReply.ts"
import { ModelPatience } from "../agent/ModelPatience.ts"
import type { AgentEventSubscription } from "../agent/TessaretSessionAdapter.ts"
import { agentTurns } from "../tools/agentTurns.ts"
import {
  VANTELO_EXPORT_PPTX_TOOL,
  VANTELO_REPAIR_QUALITY_ISSUE_TOOL,
  VANTELO_RUN_QUALITY_CHECK_TOOL,
  VANTELO_SAVE_PAGE_TOOL,
} from "../tools/presentationTools.ts"
import {
  agentToolFailureCode,
  isRetryablePageFailure,
  missingCallCode,
  modelFailureCode,
  sessionFailureCode,
} from "../agent/agentFailures.ts"
import { knownFailure, VanteloWorkflowExecutionError } from "../workflow/VanteloWorkflowExecutionError.ts"
import type { GenerationWorkflowRunAdapter } from "./GenerationWorkflowRunAdapter.ts"

export interface WatchedGeneration {
  readonly projectId: string
  readonly projectPath: string
  readonly sessionId: string
}

export interface GenerationWatcherOptions {
  readonly workflowRuns: GenerationWorkflowRunAdapter
  readonly sessions: Pick<AgentSessionPort, "abort" | "events" | "activityOf">
  readonly loadProject: (projectId: string) => Promise<ProjectSnapshot>
  /** The numbers of the pages that are saved. */
  readonly generatedPages: (projectId: string) => Promise<readonly number[]>
  /** Tells the agent that its last reply lacked a call. */
  readonly remind: () => Promise<void>
  /** Between attempts to hear the engine again, in milliseconds. */
  readonly reconnectDelayMs?: number
}

const reconnectAttempts = 10

/** So often in a row a page may be refused. A model that hasn't mended it by then never will. */
const MOST_REFUSALS = 10

/**
 * So often the model may be asked after its last new page: enough to correct the longest deck twice, page by page. One that
 * does the same thing for ever would have its user pay for ever.
 */
export const MOST_TURNS_SINCE_PAGE = 60

/** A turn takes a moment to begin, and its end is usually told. */
const MOST_RESTING_CHECKS = 3

/** Longer than it takes to replace an engine that hangs. */
const MOST_UNANSWERED_CHECKS = 6

const stepOf: Readonly<Record<string, QuickGenerationActivity["step"]>> = {
  [VANTELO_SAVE_PAGE_TOOL]: "authoring",
  [VANTELO_RUN_QUALITY_CHECK_TOOL]: "quality",
  [VANTELO_REPAIR_QUALITY_ISSUE_TOOL]: "quality",
  [VANTELO_EXPORT_PPTX_TOOL]: "export",
}

/** Follows the agent through one generation and keeps its run true to what happens, until the session rests or fails. */
export class GenerationWatcher {
  readonly #options: GenerationWatcherOptions
  readonly #generation: WatchedGeneration
  #subscription: AgentEventSubscription
  #closed = false
  #isPrompted = false
  readonly #patience = new ModelPatience(agentTurns.quickGeneration.limits)
  /** In a row, as many as found that the session rests. */
  #restingChecks = 0
  #unansweredChecks = 0
  readonly #reply = new LastReply()
  #isReminded = false
  #refusals = 0
  #isChecking = false
  #mostPages = 0
  #turnsSincePage = 0

  constructor(options: GenerationWatcherOptions, generation: WatchedGeneration, subscription: AgentEventSubscription) {
    this.#options = options
    this.#generation = generation
    this.#subscription = subscription
  }

  /** The engine has its prompt. If it starts anew before that, its session rests and nothing is lost. */
  prompted(): void {
    this.#isPrompted = true
  }

  close(): void {
    this.#closed = true
    this.#subscription.close()
  }

  /**
   * To be called every ten seconds, for what no event tells. Never fails. While the engine takes its time to answer, no
   * other check begins: late answers that come together would count as many.
   */
  async check(): Promise<void> {
    if (this.#isChecking) return
    this.#isChecking = true
    try {
      const { sessionId, projectPath } = this.#generation
      const activity = await this.#options.sessions.activityOf(sessionId, projectPath).catch(() => undefined)
      if (activity) await this.#checkSession(activity.isWorking)
      await this.#checkEngine(activity !== undefined)
      await this.#checkModel(activity?.modelFailure)
    } catch {
      // The next check tries again.
    } finally {
      this.#isChecking = false
    }
  }

  /** An engine that can't write, on a full disk, drops its work without a word. */
  async #checkSession(isWorking: boolean): Promise<void> {
    this.#restingChecks = isWorking ? 0 : this.#restingChecks + 1
    if (this.#restingChecks < MOST_RESTING_CHECKS || this.#closed) return
    this.close()
    await this.#rest().catch(() => this.#stop("SESSION_DISCONNECTED", "Agent Session was lost"))
  }

  /** One that answers nobody for minutes, and is not replaced either, makes no deck. */
  async #checkEngine(hasAnswered: boolean): Promise<void> {
    this.#unansweredChecks = hasAnswered ? 0 : this.#unansweredChecks + 1
    if (this.#unansweredChecks < MOST_UNANSWERED_CHECKS || this.#closed) return
    this.close()
    await this.#stop("SESSION_DISCONNECTED", "The engine did not answer")
  }

  /** Gives up on a model that has failed for too long. */
  async #checkModel(failure: string | undefined): Promise<void> {
    if (!this.#patience.isOver(failure) || this.#closed) return
    this.close()
    await this.#stop(modelFailureCode(failure), "The model did not answer")
  }

  /** Never fails: what goes wrong is the run's failure. */
  async follow(): Promise<void> {
    try {
      while (!this.#closed && !(await this.#read())) await this.#listenAgain()
    } catch {
      if (!this.#closed) await this.#stop("SESSION_DISCONNECTED", "Agent Session was lost")
    } finally {
      this.close()
    }
  }

  /** Answers whether the generation is over. False when only the connection is. */
  async #read(): Promise<boolean> {
    const events = this.#subscription.events[Symbol.asyncIterator]()
    for (;;) {
      const next = await events.next().catch(() => undefined)
      if (!next || next.done) return this.#closed
      const event = next.value
      // What happens in the folder besides, such as the failure of another plugin, is no matter of this deck.
      const isOwn = "sessionId" in event && event.sessionId === this.#generation.sessionId
      if (isOwn && (await this.#handle(event))) return true
    }
  }

  /** What happened meanwhile nobody tells: a session that rests by now has been missed. */
  async #listenAgain(): Promise<void> {
    const { sessions, reconnectDelayMs = 2_000 } = this.#options
    const { sessionId, projectPath } = this.#generation
    for (let attempt = 1; !this.#closed; attempt++) {
      this.#subscription.close()
      try {
        this.#subscription = await sessions.events(projectPath)
        const { isWorking } = await sessions.activityOf(sessionId, projectPath)
        if (this.#isPrompted && !isWorking) {
          await this.#rest()
          this.close()
        }
        return
      } catch (error) {
        if (attempt >= reconnectAttempts) throw error
        await pause(reconnectDelayMs, undefined, { ref: false })
      }
    }
  }

  async #handle(event: AgentSessionEvent): Promise<boolean> {
    this.#patience.heard(event)
    this.#reply.heard(event)
    switch (event.type) {
      case "tool.started": {
        const step = stepOf[event.tool]
        await this.#saveProgress(step && { step })
        return false
      }
      case "tool.completed":
        await this.#countTool(event.tool)
        return event.tool === agentTurns.quickGeneration.terminalTool && this.#finish()
      case "tool.failed":
        if (isRetryablePageFailure(event) && ++this.#refusals < MOST_REFUSALS) return false
        await this.#stop(agentToolFailureCode(event.error), "Agent Tool failed")
        return true
      case "turn.completed":
        if (!(await this.#isInCircles())) return false
        await this.#stop("SESSION_DISCONNECTED", "The agent went round in circles")
        return true
      case "permission.requested":
        await this.#stop("REQUIRED_CONFIRMATION_MISSING", "Agent Session failed")
        return true
      case "session.error": {
        const code = sessionFailureCode(event)
        await this.#stop(code, code === "SESSION_DISCONNECTED" ? "Agent Session failed" : event.error)
        return true
      }
      case "session.idle":
        if (await this.#remind()) return false
        await this.#rest()
        return true
      default:
        return false
    }
  }

  /** The deck is there. Its agent's last words would cost one more request, with the whole history. */
  async #finish(): Promise<boolean> {
    if (!(await this.#isMade())) return false
    this.close()
    const { sessionId, projectPath } = this.#generation
    await this.#options.sessions.abort(sessionId, projectPath).catch(() => {})
    return true
  }

  /** Models forget a call now and then. One that does so twice in a row means it. */
  async #remind(): Promise<boolean> {
    const { remind, workflowRuns } = this.#options
    if (this.#isReminded || !this.#reply.lacksCall) return false
    if (!isGoingOn(await workflowRuns.reconcile(await this.#loadProject()))) return false
    this.#isReminded = true
    this.#reply.forget()
    await remind()
    return true
  }

  async #countTool(tool: string): Promise<void> {
    this.#refusals = 0
    this.#isReminded = false
    const { completedToolCalls } = await this.#activity()
    const exported = tool === VANTELO_EXPORT_PPTX_TOOL && { exported: true }
    await this.#saveProgress({ completedToolCalls: completedToolCalls + 1, ...exported })
  }

  async #isInCircles(): Promise<boolean> {
    const pages = (await this.#options.generatedPages(this.#generation.projectId)).length
    this.#turnsSincePage = pages > this.#mostPages ? 0 : this.#turnsSincePage + 1
    this.#mostPages = Math.max(this.#mostPages, pages)
    return this.#turnsSincePage >= MOST_TURNS_SINCE_PAGE
  }

  /** Pages are counted where they are kept, since a page can be saved twice. */
  async #saveProgress(progress: object = {}): Promise<void> {
    const { projectId } = this.#generation
    const completedPages = (await this.#options.generatedPages(projectId)).length
    await this.#options.workflowRuns.saveProgress(projectId, { completedPages, ...progress })
  }

  async #rest(): Promise<void> {
    await this.#saveProgress()
    const project = await this.#loadProject()
    const activity = await this.#options.workflowRuns.reconcile(project)
    if (!isGoingOn(activity)) return
    const { words } = this.#reply
    await this.#fail(missingCallCode(words), words || "Agent Session ended before terminal artifacts were committed")
  }

  async #activity(): Promise<QuickGenerationActivity> {
    return this.#options.workflowRuns.load(await this.#loadProject())
  }

  #loadProject(): Promise<ProjectSnapshot> {
    return this.#options.loadProject(this.#generation.projectId)
  }

  async #stop(failureCode: string, message: string): Promise<void> {
    const { sessionId, projectPath } = this.#generation
    await this.#options.sessions.abort(sessionId, projectPath).catch(() => {})
    if (!(await this.#isMade())) await this.#fail(failureCode, message)
  }

  /** A deck that is made completes its run. What goes wrong after it, such as the agent's closing words, doesn't matter. */
  async #isMade(): Promise<boolean> {
    try {
      return (await this.#options.workflowRuns.reconcile(await this.#loadProject())).state === "completed"
    } catch {
      return false
    }
  }

  async #fail(failureCode: string, message: string): Promise<void> {
    const { projectId, projectPath } = this.#generation
    const known = await knownFailure(new VanteloWorkflowExecutionError(failureCode, message), projectPath)
    await this.#options.workflowRuns.failInTime(projectId, known.failureCode, message)
  }
}
