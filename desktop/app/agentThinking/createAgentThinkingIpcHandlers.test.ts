/*
 * Plays two windows against a real feed and counts what the feed sends to each after every step.
 * Window one leaves before it has joined, then joins twice and leaves twice; the other joins once
 * and closes.
 */
import { expect, it, vi } from "vitest"
import { createAgentThinkingFeed } from "../../lifecycle/agent/createAgentThinkingFeed.ts"
import { testWindow } from "../../shell/windows/testing/TestWindow.ts"
import { createAgentThinkingIpcHandlers } from "./createAgentThinkingIpcHandlers.ts"

const openWindow = (id: number) => Object.assign(testWindow(), { id })

it("a window hears of a project as long as one of its parts wants to, and until it closes", async () => {
  const feed = createAgentThinkingFeed()
  const unsubscribe = vi.spyOn(feed, "unsubscribe")
  const answers = createAgentThinkingIpcHandlers(feed, () => {})
  const [one, other] = [openWindow(1), openWindow(2)]
  // The blanks have to be trimmed on the way in, since `work` binds its session to "a".
  const request = { schemaVersion: 1, projectId: " a " }
  const join = (window: typeof one) => answers.subscribe(request, window)
  const leave = (window: typeof one) => answers.unsubscribe(request, window)
  const work = () => {
    feed.observer.onSessionBound("a", "s")
    feed.observer.onEvent({ type: "tool.started", eventId: "e", sessionId: "s", callId: "c", tool: "t" })
    // `splice(0)` empties the list as it counts, so a number covers one round only.
    return [one, other].map(({ sent }) => sent.splice(0).length)
  }

  expect(await leave(one)).toMatchObject({ data: { subscribed: false } })
  expect(await join(one)).toMatchObject({ data: { subscribed: true } })
  await join(one)
  await join(other)
  expect(work()).toEqual([1, 1])
  await leave(one)
  expect(work()).toEqual([1, 1])
  await leave(one)
  expect(work()).toEqual([0, 1])
  other.close()
  expect(work()).toEqual([0, 0])

  // Nobody watches a window any more that has left by itself.
  const calls = unsubscribe.mock.calls.length
  // The last leave has already taken the listener for "closed" off, so closing adds no call.
  one.close()
  expect(unsubscribe).toHaveBeenCalledTimes(calls)
})
