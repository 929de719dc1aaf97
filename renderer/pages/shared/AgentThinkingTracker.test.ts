import { createRoot, flush } from "solid-js"
import { expect, it, vi } from "vitest"
import type { VanteloAgentThinking } from "../../bridge/VanteloBridge.ts"
import { createAgentThinkingTracker } from "./AgentThinkingTracker.ts"

it("shows the latest news or preview of its project, until it is disposed of", () => {
  const unsubscribe = vi.fn()
  const subscribe = vi.fn<VanteloAgentThinking["subscribe"]>(() => unsubscribe)
  const { tracker, dispose } = createRoot((end) => ({
    tracker: createAgentThinkingTracker({ service: { subscribe }, projectId: "project-1" }),
    dispose: end,
  }))
  flush()
  const [projectId, news, fail] = subscribe.mock.lastCall!
  expect([projectId, tracker.signal()]).toEqual(["project-1", undefined])

  tracker.preview("session")
  flush()
  const at = "2026-11-17T14:32:00Z"
  news({ schemaVersion: 1, projectId: "project-1", sessionId: "session-1", phase: "tool", tool: "save_page", at })
  fail(new Error("not an event"))
  flush()
  expect(tracker.signal()).toEqual({ phase: "tool", tool: "save_page", at })
  tracker.preview("failed")
  flush()
  expect(tracker.signal()).toEqual({ phase: "failed" })

  dispose()
  expect(unsubscribe).toHaveBeenCalledOnce()
})
