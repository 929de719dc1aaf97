/*
 * Answers the requests by which a window starts and stops hearing of a project, passing them to
 * the feed and counting them per window and project. The counts decide how long the closing of a
 * window is watched for: from its first subscription until the last one is withdrawn. A window
 * that closes in between is signed off from the feed without naming a project.
 */
import { VANTELO_AGENT_THINKING_IPC as channels } from "@vantelo/contracts/agentEvents"
import type { HostWindow } from "../../host/Host.ts"
import type { AgentThinkingFeed } from "../../lifecycle/agent/createAgentThinkingFeed.ts"
import { type Answers, answering, type ReportFailure } from "../channels/answering.ts"

interface Subscriber {
  /** How often the window has subscribed to each project. */
  readonly counts: Map<string, number>
  readonly stopWatching: () => void
}

/** Makes sure that a window that goes away leaves no subscription behind. */
export const createAgentThinkingIpcHandlers = (
  feed: Pick<AgentThinkingFeed, "subscribe" | "unsubscribe">,
  report: ReportFailure,
): Answers<typeof channels> => {
  const subscribers = new Map<number, Subscriber>()

  const watch = (window: HostWindow): Subscriber => ({
    counts: new Map(),
    stopWatching: window.once("closed", () => {
      subscribers.delete(window.id)
      feed.unsubscribe(window.id)
    }),
  })

  const add = (window: HostWindow, projectId: string) => {
    const subscriber = subscribers.get(window.id) ?? watch(window)
    subscribers.set(window.id, subscriber)
    subscriber.counts.set(projectId, (subscriber.counts.get(projectId) ?? 0) + 1)
  }

  const remove = (window: HostWindow, projectId: string) => {
    const subscriber = subscribers.get(window.id)
    const count = subscriber?.counts.get(projectId)
    // Leaving without having joined is no error: there is nothing to count down, and the answer is
    // the same.
    if (!subscriber || count === undefined) return
    // Two subscriptions to a project need two withdrawals: 2 becomes 1 here, and the next one
    // deletes the entry.
    if (count > 1) return void subscriber.counts.set(projectId, count - 1)
    subscriber.counts.delete(projectId)
    if (subscriber.counts.size > 0) return
    // Otherwise a window that joins and leaves repeatedly would gather one listener per round.
    subscriber.stopWatching()
    subscribers.delete(window.id)
  }

  const answer = answering(report)
  return {
    subscribe: answer(channels.subscribe, "agentThinking.subscribe", ({ projectId }, window) => {
      // The feed comes first: if it throws, nothing is counted or watched.
      feed.subscribe(window, projectId)
      add(window, projectId)
      return { subscribed: true }
    }),
    unsubscribe: answer(channels.unsubscribe, "agentThinking.unsubscribe", ({ projectId }, window) => {
      feed.unsubscribe(window.id, projectId)
      remove(window, projectId)
      return { subscribed: false }
    }),
  }
}
