import { AsyncLocalStorage } from "node:async_hooks"
import { soon } from "./soon.ts"

/** What can be under way for a project, also while nothing of it is stored yet. */
export type Task = "changing" | "planning" | "starting" | "drawing" | "stopping" | "editing" | "checking" | "exporting"

/** These go on in the engine's process, and die with it. */
const byAgent: readonly Task[] = ["planning", "starting", "drawing", "editing"]

interface Piece {
  readonly projectId: string
  readonly task: Task
  readonly stopping: AbortController
  readonly ended: Promise<unknown>
}

/** Ends the work that its user has stopped. It is no failure. */
export class WorkStopped extends Error {
  override readonly name = "WorkStopped"

  constructor() {
    super("The work was stopped")
  }
}

/** Somebody else works on the project, in a way that lets nobody in. */
export class ProjectOperationConflictError extends Error {
  override readonly name = "ProjectOperationConflictError"

  constructor() {
    super("Another operation of this project is still running")
  }
}

const signals = new AsyncLocalStorage<AbortSignal>()

/** Of the work that calls, however deep: so nobody can forget to hand it on who prompts the agent. */
export const stopSignal = (): AbortSignal | undefined => signals.getStore()

/** Who works on a project now. Whoever begins something for a project does it in here. */
export class ProjectWork {
  readonly #pieces = new Set<Piece>()
  /** The projects in which somebody has to be alone. */
  readonly #taken = new Set<string>()

  /** The signal tells when the work was stopped. */
  async during<Result>(
    projectId: string,
    task: Task,
    work: (stopped: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const stopping = new AbortController()
    const result = signals.run(stopping.signal, () => work(stopping.signal))
    const piece = { projectId, task, stopping, ended: result.catch(() => {}) }
    this.#pieces.add(piece)
    try {
      return await result
    } finally {
      this.#pieces.delete(piece)
    }
  }

  /**
   * The same for what changes a project's files, its plan or its answers: one at a time. A second one is refused, not
   * queued, since it was asked for by somebody who hasn't seen what the first one makes of the project.
   */
  async alone<Result>(projectId: string, task: Task, work: (stopped: AbortSignal) => Promise<Result>): Promise<Result> {
    if (this.#taken.has(projectId)) throw new ProjectOperationConflictError()
    this.#taken.add(projectId)
    try {
      return await this.during(projectId, task, work)
    } finally {
      this.#taken.delete(projectId)
    }
  }

  /** One of the tasks, or any if none are named. */
  isUnderWay(projectId: string, ...tasks: readonly Task[]): boolean {
    const fits = ({ task }: Piece) => tasks.length === 0 || tasks.includes(task)
    return [...this.#pieces].some((piece) => piece.projectId === projectId && fits(piece))
  }

  /** Whether the engine has to be left alone. */
  isAgentAtWork(): boolean {
    return [...this.#pieces].some(({ task }) => byAgent.includes(task))
  }

  /** Has the agent leave the project. Whatever it was about to be asked, it won't be when this is answered. */
  async stopAgent(projectId: string): Promise<void> {
    const pieces = [...this.#pieces].filter((piece) => piece.projectId === projectId && byAgent.includes(piece.task))
    for (const { stopping } of pieces) stopping.abort(new WorkStopped())
    await soon(Promise.all(pieces.map(({ ended }) => ended)), [])
  }
}
