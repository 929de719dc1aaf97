/*
 * Runs one turn of the agent for one draft. `author` enters the turn in ProjectWork under the
 * draft's id, ties the caller's signal to it and releases the session folder at the end, even
 * after a failure. Inside it, `#draw` looks up what is already staged, opens a session and sends
 * the prompt, while the agent's events go through `phaseOf` and a reporter to `onProgress`. A turn
 * that is no longer wanted rejects with an AbortError.
 */
import type { AgentSessionEvent } from "@vantelo/contracts/agentEvents"
import type { MovableSessions } from "../../lifecycle/agent/createAgentSessionPort.ts"
import { agentTurns } from "../../lifecycle/tools/agentTurns.ts"
import { VANTELO_SAVE_USER_TEMPLATE_PAGE_TOOL } from "../../lifecycle/tools/presentationTools.ts"
import type { ProjectWork } from "../../lifecycle/workflow/ProjectWork.ts"
import { inspectStagedUserTemplateProgress } from "../pages/stagedPages.ts"
import { hasPages } from "../pages/hasPages.ts"
import { authoringPrompt, type AuthoringWish } from "./authoringPrompt.ts"
import type { AuthoringReport } from "./templateDraft.ts"

export interface TemplateAuthoring extends AuthoringWish {
  /**
   * Both the project path of the session and the folder in which staged pages are looked up.
   */
  readonly draftPath: string
  readonly onProgress: (report: AuthoringReport) => Promise<void>
  readonly signal: AbortSignal
}

/** Between two reports of the same phase, in milliseconds. */
const ACTIVITY_INTERVAL_MS = 10_000

/** Has the agent draw a template, in a session on the draft's folder. What it has saved outlives a turn that fails. */
export class VanteloUserTemplateAuthoringAdapter {
  readonly #sessions: Pick<MovableSessions, "create" | "prompt" | "release">
  readonly #work: ProjectWork
  readonly #now: () => number

  constructor(
    sessions: Pick<MovableSessions, "create" | "prompt" | "release">,
    work: ProjectWork,
    now: () => number = Date.now,
  ) {
    this.#sessions = sessions
    this.#work = work
    this.#now = now
  }

  async author(authoring: TemplateAuthoring): Promise<void> {
    const { draftId, signal } = authoring
    // An aborted signal fires no further event, so the listener below would miss a stop that came
    // earlier.
    requireWanted(signal)
    const stop = () => void this.#work.stopAgent(draftId)
    signal.addEventListener("abort", stop, { once: true })
    try {
      await this.#work.during(draftId, "drawing", () => this.#draw(authoring))
    } catch (failure) {
      // After a stop the caller gets the AbortError, whatever the interrupted work threw. Other
      // failures go on unchanged.
      requireWanted(signal)
      throw failure
    } finally {
      // Otherwise a late abort would stop later work under the same draft id.
      signal.removeEventListener("abort", stop)
      // The folder is about to move into the library.
      await this.#sessions.release(authoring.draftPath)
    }
    // A prompt may end normally although it was stopped. Such a turn must not pass for a finished
    // one.
    requireWanted(signal)
  }

  async #draw(authoring: TemplateAuthoring): Promise<void> {
    const { draftId, draftPath, kind, evidence, onProgress, signal } = authoring
    const report = createReporter(onProgress, this.#now)
    const totalPages = evidence.pages.length
    const staged = { draftPath, draftId, kind, totalPages }
    const resume = hasPages(kind) ? await inspectStagedUserTemplateProgress(staged) : undefined
    const session = { projectId: draftId, projectPath: draftPath, title: `Create ${kind} User Template` }
    const { id } = await this.#sessions.create(session)
    // The signal may have been aborted while the session was being created.
    requireWanted(signal)
    await report("CONNECTING_MODEL")
    // Tells the count before the agent's first event: a draft with 2 of 3 pages shows 2 from the
    // start.
    if (resume && resume.completedPages > 0) {
      await report("GENERATING_STRUCTURE", { completed: resume.completedPages, total: totalPages })
    }
    await this.#sessions.prompt(id, draftPath, authoringPrompt(authoring, resume), {
      ...(hasPages(kind) ? agentTurns.templateWithPages : agentTurns.template),
      onEvent: (event) => report(phaseOf(event), event.type === "tool.completed" ? event.progress : undefined),
    })
  }
}

const requireWanted = (signal: AbortSignal) => {
  if (signal.aborted) throw new DOMException("User Template authoring was cancelled", "AbortError")
}

const phaseOf = (event: AgentSessionEvent): AuthoringReport["phase"] | undefined => {
  switch (event.type) {
    case "session.created":
      return "CONNECTING_MODEL"
    case "text.delta":
    case "reasoning.delta":
    case "tool.failed":
      return "GENERATING_STRUCTURE"
    case "tool.started":
    case "tool.completed":
      // Whatever tool isn't the one that saves pages counts as handing in the result.
      return event.tool === VANTELO_SAVE_USER_TEMPLATE_PAGE_TOOL ? "GENERATING_STRUCTURE" : "SUBMITTING_RESULT"
    default:
      return undefined
  }
}

/** Each new phase and each page is told at once, all else from time to time. */
const createReporter = (onProgress: TemplateAuthoring["onProgress"], now: () => number) => {
  let last: { readonly phase: AuthoringReport["phase"]; readonly at: number } | undefined
  return async (
    phase: AuthoringReport["phase"] | undefined,
    progress?: { readonly completed: number; readonly total: number },
  ): Promise<void> => {
    if (!phase) return
    const at = now()
    // In the same phase, an event 9,999 ms after the last report is dropped and one at 10,000 ms
    // is told.
    if (!progress && last?.phase === phase && at - last.at < ACTIVITY_INTERVAL_MS) return
    // Set before the await, so that events arriving while onProgress still runs are measured
    // against this report.
    last = { phase, at }
    await onProgress({
      phase,
      lastActivityAt: new Date(at).toISOString(),
      ...(progress && { completedPages: progress.completed, totalPages: progress.total }),
    })
  }
}
