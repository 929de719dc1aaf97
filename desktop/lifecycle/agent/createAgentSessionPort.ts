import type { AgentSessionEvent } from "@vantelo/contracts/agentEvents"
import { onceAnswered, onceHeard } from "./onceHeard.ts"
import { soon } from "../workflow/soon.ts"
import { type AgentEventSubscription, type ModelReference, TessaretSessionAdapter } from "./TessaretSessionAdapter.ts"

export interface EngineConnection {
  readonly url: string
  readonly username?: string | null
  readonly password?: string | null
  /** The one that answers every prompt. */
  readonly model?: ModelReference | undefined
}

/** Hears which session belongs to which project, and what happens in it. */
export interface AgentSessionObserver {
  readonly onSessionBound: (projectId: string, sessionId: string) => void
  readonly onSessionPrompted: (sessionId: string) => void
  readonly onSessionReleased: (sessionId: string) => void
  readonly onEvent: (event: AgentSessionEvent) => void
}

/** The agent's sessions, as the workflows use them. */
export type AgentSessionPort = Pick<
  TessaretSessionAdapter,
  "create" | "validate" | "prompt" | "hasTools" | "abort" | "events" | "activityOf"
>

/** The same, for whoever moves the folder of a session. */
export interface MovableSessions extends AgentSessionPort {
  /** Never fails: an engine that doesn't answer holds nothing. */
  readonly release: (projectPath: string) => Promise<void>
}

export interface AgentSessionPortOptions {
  /** Asked anew for each call: the engine may have been started again. */
  readonly resolveServer: () => Promise<EngineConnection>
  readonly observer?: AgentSessionObserver | undefined
  readonly onObserverError?: (operation: string, error: unknown) => void
  readonly createAdapter?: (connection: EngineConnection) => AgentSessionPort & Partial<MovableSessions>
  /** The number of prompts that are under way, whenever it changes. */
  readonly onPromptActivity?: (count: number) => void
}

export const createAgentSessionPort = ({
  resolveServer,
  observer,
  onObserverError = reportToConsole,
  createAdapter = adapterFor,
  onPromptActivity,
}: AgentSessionPortOptions): MovableSessions => {
  let prompts = 0
  const adapter = async () => createAdapter(await resolveServer())
  const count = (change: 1 | -1) => {
    prompts += change
    onPromptActivity?.(prompts)
  }
  /** Whoever only watches changes no outcome. */
  const tell = (operation: string, notify: (observer: AgentSessionObserver) => void) => {
    try {
      if (observer) notify(observer)
    } catch (error) {
      onObserverError(operation, error)
    }
  }

  async function* observed(events: AsyncIterable<AgentSessionEvent>) {
    for await (const event of events) {
      tell("session-event", ({ onEvent }) => onEvent(event))
      yield event
    }
  }

  return {
    create: async (input) => {
      const session = await onceHeard(async () => (await adapter()).create(input))
      tell("session-bound", ({ onSessionBound }) => onSessionBound(input.projectId, session.id))
      return session
    },
    validate: async (input) => {
      const isValid = await onceAnswered(async () => (await adapter()).validate(input))
      if (isValid) tell("session-bound", ({ onSessionBound }) => onSessionBound(input.projectId, input.sessionId))
      return isValid
    },
    prompt: async (sessionId, projectPath, text, options = {}) => {
      tell("session-prompted", ({ onSessionPrompted }) => onSessionPrompted(sessionId))
      count(1)
      try {
        const onEvent = async (event: AgentSessionEvent) => {
          tell("session-event", (windows) => windows.onEvent(event))
          await options.onEvent?.(event)
        }
        const watched = options.awaitCompletion ? { ...options, onEvent } : options
        await onceHeard(async () => (await adapter()).prompt(sessionId, projectPath, text, watched))
      } finally {
        count(-1)
      }
    },
    abort: async (sessionId, projectPath) => {
      const aborted = adapter().then((engine) => engine.abort(sessionId, projectPath))
      const wasAborted = await soon(aborted, false)
      if (wasAborted) tell("session-released", ({ onSessionReleased }) => onSessionReleased(sessionId))
      return wasAborted
    },
    release: async (projectPath) => {
      const released = adapter().then((engine) => engine.release?.(projectPath))
      await soon(released, undefined).catch(() => {})
    },
    hasTools: async (...input) => (await adapter()).hasTools(...input),
    activityOf: async (...input) => (await adapter()).activityOf(...input),
    events: async (projectPath): Promise<AgentEventSubscription> => {
      const subscription = await (await adapter()).events(projectPath)
      return observer ? { events: observed(subscription.events), close: subscription.close } : subscription
    },
  }
}

const adapterFor = ({ url, username, password, model }: EngineConnection) =>
  new TessaretSessionAdapter({ baseUrl: url, ...(username && { username }), ...(password && { password }), model })

const reportToConsole = (operation: string, error: unknown) =>
  console.error(`Agent Session observer failed during ${operation}`, error)
