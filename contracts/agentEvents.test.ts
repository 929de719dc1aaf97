import { expect, it } from "vitest"
import { agentSessionEventSchema, agentThinkingEventSchema, requireSubscriptionResponse } from "./agentEvents.ts"
import { issuesOf } from "./testing/issuesOf.ts"
import { someTime } from "./testing/samples.ts"

const inSession = { eventId: "e", sessionId: "s" }
const call = { type: "tool.completed", ...inSession, callId: "c", tool: "vantelo_save_page" }

it.each([
  [{ type: "text.delta", ...inSession, text: "" }, []],
  [{ type: "session.idle", eventId: "e" }, ["sessionId"]],
  [{ type: "session.error", eventId: "e", error: "Connection lost" }, []],
  [{ ...call, progress: { completed: 5, total: 3 } }, []],
  [{ ...call, progress: { completed: 0, total: 0, unit: "pages" } }, ["progress.total", "progress.unit"]],
  [{ type: "session.renamed", ...inSession }, ["type"]],
])("the session event %j has the issues %j", (event, issues) => {
  expect(issuesOf(agentSessionEventSchema, event)).toEqual(issues)
})

it("session events lose the fields that their type doesn't have", () => {
  const event = { type: "file.changed", eventId: "e", path: " a.svg" }
  expect(agentSessionEventSchema.parse({ ...event, sessionId: "s" })).toEqual(event)
})

const thinking = { schemaVersion: 1, projectId: "p", sessionId: "s", phase: "done", at: "2026-01-31T17:30:00+08:00" }

it.each([
  [{}, []],
  [{ at: "2026-01-31T17:30:00", chars: 0.5 }, ["chars", "at"]],
  [{ finishReason: "length" }, ["finishReason"]],
])("a thinking event with %j has the issues %j", (changes, issues) => {
  expect(issuesOf(agentThinkingEventSchema, { ...thinking, ...changes })).toEqual(issues)
})

it("an answer to a subscription is its data or an error", () => {
  const answer = (rest: object) => requireSubscriptionResponse({ schemaVersion: 1, ...rest })
  expect(answer({ ok: true, data: { subscribed: true } })).toEqual({ subscribed: true })
  expect(() => answer({ ok: false, error: { code: "SUBSCRIPTION_FAILED" } })).toThrow(/^SUBSCRIPTION_FAILED$/)
  expect(() => answer({ ok: true, data: { subscribed: true, at: someTime } })).toThrow(/unrecognized_keys/)
})
