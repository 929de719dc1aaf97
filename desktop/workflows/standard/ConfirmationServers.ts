import type { ConfirmUiConfirmPayload, ConfirmUiRecommendations } from "@vantelo/contracts/confirmUi"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { DazUrezidRuntimeAdapter } from "../../runtime/DazUrezidRuntimeAdapter.ts"
import { DazUrezidAdapterError } from "../../runtime/DazUrezidAdapterError.ts"

export type ConfirmationRuntime = Pick<
  DazUrezidRuntimeAdapter,
  "startConfirmation" | "recommendations" | "confirm" | "stopConfirmation"
>

/** The confirmation server of each project that waits for its user. It is started when it is first asked. */
export class ConfirmationServers {
  readonly #runtime: ConfirmationRuntime
  readonly #sessions = new Map<string, Promise<string>>()

  constructor(runtime: ConfirmationRuntime) {
    this.#runtime = runtime
  }

  recommendations(project: ProjectSnapshot): Promise<ConfirmUiRecommendations> {
    return this.#ask(project, (session) => this.#runtime.recommendations(session))
  }

  confirm(project: ProjectSnapshot, payload: ConfirmUiConfirmPayload): Promise<void> {
    return this.#ask(project, (session) => this.#runtime.confirm(session, payload))
  }

  /** Stays known after a failure, so that it can be tried again. */
  async stop(projectId: string): Promise<void> {
    const session = await this.#sessions.get(projectId)
    if (session === undefined) return
    await this.#runtime.stopConfirmation(session)
    this.#sessions.delete(projectId)
  }

  async stopAll(): Promise<void> {
    await Promise.all([...this.#sessions.keys()].map((projectId) => this.stop(projectId)))
  }

  /** What it knows lies in the project's files, so a server that has died is replaced by another. */
  async #ask<Answer>(project: ProjectSnapshot, request: (session: string) => Promise<Answer>): Promise<Answer> {
    try {
      return await request(await this.#session(project))
    } catch (failure) {
      if (!isGone(failure)) throw failure
      await this.stop(project.id)
      return request(await this.#session(project))
    }
  }

  #session(project: ProjectSnapshot): Promise<string> {
    const known = this.#sessions.get(project.id)
    if (known) return known
    const started = this.#runtime.startConfirmation(project).then(({ id }) => id)
    this.#sessions.set(project.id, started)
    started.catch(() => this.#sessions.delete(project.id))
    return started
  }
}

/** Without a status nobody has answered. */
const isGone = (failure: unknown): boolean =>
  failure instanceof DazUrezidAdapterError && failure.code === "CONFIRM_UI_HTTP_ERROR" && failure.status === undefined
