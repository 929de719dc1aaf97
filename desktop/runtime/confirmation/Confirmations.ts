/*
 * Starts, addresses and stops confirmation servers, and remembers each running one under a random
 * session id. A start reserves the project, prepares a runner, lets it launch the server on a free
 * port and asks the server which project it serves before the session is stored. Later calls find
 * the client by session id. Stopping first asks the server over HTTP and watches for it to fall
 * silent; the runner's command is the fallback, and its result then decides.
 */
import { randomUUID } from "node:crypto"
import { setTimeout as pause } from "node:timers/promises"
import type { ConfirmUiConfirmPayload, ConfirmUiRecommendations } from "@vantelo/contracts/confirmUi"
import type { DazUrezidProjectRef } from "@vantelo/contracts/runtimeStatus"
import { samePath } from "../../files/paths.ts"
import { DazUrezidAdapterError } from "../DazUrezidAdapterError.ts"
import { complaintOf, type EndedProcess, hasSucceeded } from "../process/EndedProcess.ts"
import type { PythonRunner } from "../skillPack/PythonRunner.ts"
import { ConfirmUiClient, type RequestFetch } from "./ConfirmUiClient.ts"
import { reserveLoopbackPort } from "./reserveLoopbackPort.ts"

const STOP_TIMEOUT_MS = 120_000
/**
 * With a pause of 100 ms before each poll, a server has at least 3 seconds to end, plus the time
 * that the health requests take.
 */
const EXIT_POLLS = 30
const EXIT_PAUSE_MS = 100

export interface ConfirmationSession {
  /**
   * Made anew for each start, so an id from an earlier server of the same project finds nothing.
   */
  readonly id: string
  readonly projectId: string
  readonly runtimeVersion: string
}

interface ConfirmationRuntime {
  readonly runner: PythonRunner
  readonly runtimeVersion: string
}

interface ActiveConfirmation {
  /** With its path free of links. */
  readonly project: DazUrezidProjectRef
  readonly client: ConfirmUiClient
  readonly runner: PythonRunner
}

/** The confirmation servers that run for this application, at most one for each project. */
export class Confirmations {
  readonly #fetch: RequestFetch | undefined
  /**
   * Covers the time before a session exists. Entries are compared as objects, so start has to
   * delete the very reference that it added.
   */
  readonly #starting = new Set<DazUrezidProjectRef>()
  readonly #active = new Map<string, ActiveConfirmation>()

  constructor(fetch?: RequestFetch) {
    this.#fetch = fetch
  }

  /** Refused while the project has a server or gets one: a second one would end the first. */
  async start(project: DazUrezidProjectRef, prepare: () => Promise<ConfirmationRuntime>): Promise<ConfirmationSession> {
    // Nothing is awaited between this check and the mark below. Otherwise two calls for one
    // project could both pass before either is marked.
    this.#requireNone(project)
    this.#starting.add(project)
    try {
      const { runner, runtimeVersion } = await prepare()
      const client = await startServer(project, runner, this.#fetch)
      const id = randomUUID()
      // The session is stored before the mark in #starting goes, so there is no moment at which
      // the project looks unused.
      this.#active.set(id, { project, client, runner })
      return { id, projectId: project.id, runtimeVersion }
    } finally {
      // Also runs when prepare or the server fails, since a mark left behind would refuse the
      // project for as long as this object lives.
      this.#starting.delete(project)
    }
  }

  async recommendations(sessionId: string): Promise<ConfirmUiRecommendations> {
    return this.#require(sessionId).client.recommendations()
  }

  async confirm(sessionId: string, payload: ConfirmUiConfirmPayload): Promise<void> {
    return this.#require(sessionId).client.confirm(payload)
  }

  /** After a failure the session stays, so that stopping can be tried again. */
  async stop(sessionId: string): Promise<void> {
    const { client, project, runner } = this.#require(sessionId)
    try {
      // A refused request and a server that still answers after all polls both end in the catch
      // below, where the command takes over.
      await client.shutdown()
      await waitForConfirmationExit(client)
    } catch (cause) {
      // Throws when the command has failed too, with the first failure as the cause. The line that
      // forgets the session is then not reached.
      requireStopped(await runner.stopConfirmUi(project.projectPath, { timeoutMs: STOP_TIMEOUT_MS }), cause)
    }
    this.#active.delete(sessionId)
  }

  #requireNone({ id, projectPath }: DazUrezidProjectRef) {
    const busy = [...this.#starting, ...[...this.#active.values()].map(({ project }) => project)]
    // Either match is enough: the same folder under another id is as busy as the same id with
    // another path.
    if (busy.some((project) => project.id === id || samePath(project.projectPath, projectPath))) {
      throw startFailure(`DAZ Urezid confirmation is already active for project: ${id}`)
    }
  }

  #require(sessionId: string): ActiveConfirmation {
    const confirmation = this.#active.get(sessionId)
    if (confirmation) return confirmation
    throw new DazUrezidAdapterError("CONFIRMATION_NOT_FOUND", `DAZ Urezid confirmation not found: ${sessionId}`)
  }
}

const startFailure = (message: string, options?: ErrorOptions) =>
  new DazUrezidAdapterError("CONFIRMATION_START_FAILED", message, options)

const startServer = async (project: DazUrezidProjectRef, runner: PythonRunner, fetch: RequestFetch | undefined) => {
  const port = await reserveLoopbackPort()
  // Starting can fail in two ways, by a rejected call or by a process that ends badly. Both become
  // CONFIRMATION_START_FAILED, and only the second has a complaint to add.
  const run = await runner.startConfirmUi(project.projectPath, { port }).catch((cause: unknown) => {
    throw startFailure("DAZ Urezid Confirm UI failed to start", { cause })
  })
  if (!hasSucceeded(run)) throw startFailure(`DAZ Urezid Confirm UI failed to start: ${complaintOf(run)}`)
  const client = new ConfirmUiClient(port, { fetch })
  try {
    // That the command succeeded doesn't tell who answers on the port, so the client is handed out
    // only after the server has named this project.
    await requireBinding(client, project)
    return client
  } catch (failure) {
    // Should this fail as well, the first failure still says more.
    await Promise.allSettled([runner.stopConfirmUi(project.projectPath)])
    throw failure
  }
}

const requireBinding = async (client: ConfirmUiClient, { projectPath }: DazUrezidProjectRef) => {
  const { project } = await client.health()
  if (samePath(project, projectPath)) return
  const message = `Confirm UI health response is bound to another project: ${project}`
  throw new DazUrezidAdapterError("CONFIRM_UI_INVALID_RESPONSE", message)
}

/** A server that no longer answers has ended. */
const waitForConfirmationExit = async (client: ConfirmUiClient) => {
  for (let poll = 0; poll < EXIT_POLLS; poll++) {
    // The pause comes before the question, so that the server has time to act on the request to
    // shut down.
    await pause(EXIT_PAUSE_MS)
    try {
      await client.health()
    } catch {
      return
    }
  }
  // Caught in stop, so a caller sees this only as the cause of a later failure.
  throw new DazUrezidAdapterError("CONFIRMATION_STOP_FAILED", "DAZ Urezid Confirm UI did not stop")
}

const requireStopped = (run: EndedProcess, cause: unknown) => {
  if (hasSucceeded(run)) return
  const message = `DAZ Urezid Confirm UI failed to stop: ${complaintOf(run)}`
  throw new DazUrezidAdapterError("CONFIRMATION_STOP_FAILED", message, { cause })
}
