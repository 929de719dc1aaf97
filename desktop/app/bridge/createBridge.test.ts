/*
 * Tests the bridge from the side of the page, with a host that records requests and lets a test
 * send events by channel name. The cases cover the checks on requests and answers, the life of
 * subscriptions, and the one updater subscription that several followers share. Where a request is
 * left open or answered late, the order of the steps is what is being tested.
 */
import { VANTELO_AGENT_THINKING_EVENT, VANTELO_AGENT_THINKING_IPC } from "@vantelo/contracts/agentEvents"
import type { Channel } from "@vantelo/contracts/channel"
import { VANTELO_MODEL_SETTINGS_IPC } from "@vantelo/contracts/modelSettings"
import { VANTELO_PROJECT_IPC } from "@vantelo/contracts/projectChannels"
import { VANTELO_SIDECAR_CONNECTION_EVENT } from "@vantelo/contracts/sidecarConnection"
import { VANTELO_TEMPLATE_IPC } from "@vantelo/contracts/templateChannels"
import { VANTELO_WORKSPACE_IPC } from "@vantelo/contracts/workspaceChannels"
import { setImmediate as settled } from "node:timers/promises"
import { expect, it, vi } from "vitest"
import type { VanteloBridge } from "../../../renderer/bridge/VanteloBridge.ts"
import type { BridgeHost } from "../../host/Host.ts"
import type { Ask } from "./Ask.ts"
import { createBridge } from "./createBridge.ts"
import {
  createVanteloModelSettingsApi,
  createVanteloProjectApi,
  createVanteloTemplateCatalogApi,
  createVanteloWorkspaceApi,
} from "./productApis.ts"

const success = (data: object) => ({ schemaVersion: 1, ok: true, data })
const failure = (code: string) => ({ schemaVersion: 1, ok: false, error: { code } })

/** A bridge whose other end is here. */
const connect = () => {
  const listeners = new Map<string, Set<(...payload: readonly any[]) => void>>()
  // Answers null unless a test says otherwise. Calls with a channel schema need a proper answer
  // set first.
  const invoke = vi.fn<BridgeHost["invoke"]>().mockResolvedValue(null)
  const host = {
    invoke,
    send: vi.fn(),
    on(channel: string, listener: (...payload: readonly any[]) => void) {
      // `add` returns the set itself, so the same set is stored again, or a new one on first use.
      listeners.set(channel, (listeners.get(channel) ?? new Set()).add(listener))
      return () => void listeners.get(channel)!.delete(listener)
    },
    pathForFile: () => "",
    publish: vi.fn(),
  }
  // What the pages expect is there.
  const api: VanteloBridge = createBridge(host)
  const send = (channel: string, payload: unknown) => listeners.get(channel)?.forEach((listener) => listener(payload))
  return { api, invoke, send, listening: (channel: string) => listeners.get(channel)?.size ?? 0 }
}

// Comparing sorted names finds a channel that no member asks, one that is asked twice, and one
// that belongs elsewhere.
it.each([
  [createVanteloProjectApi, VANTELO_PROJECT_IPC],
  [createVanteloWorkspaceApi, VANTELO_WORKSPACE_IPC],
  [createVanteloModelSettingsApi, VANTELO_MODEL_SETTINGS_IPC],
  [createVanteloTemplateCatalogApi, VANTELO_TEMPLATE_IPC],
] as const)("every channel has one member that asks it: %#", (create, rows) => {
  const asked: Channel[] = []
  // Records the channel and returns undefined, so a member has to hand the result on without using
  // it.
  const ask = ((channel: Channel) => void asked.push(channel)) as unknown as Ask
  for (const member of Object.values(create(ask)) as ((value: unknown) => void)[]) member({})
  expect(asked.map(({ name }) => name).toSorted()).toEqual(
    Object.values(rows)
      .map(({ name }) => name)
      .toSorted(),
  )
})

it("sends what the schema makes of a request, and nothing that breaks it", async () => {
  const { api, invoke } = connect()
  invoke.mockResolvedValue(failure("PROJECT_NOT_FOUND"))
  expect(await api.vanteloProjects.deleteProject(" a ")).toEqual(failure("PROJECT_NOT_FOUND"))
  // The schema has trimmed " a " to "a", and `createAsk` has added the version.
  expect(invoke).toHaveBeenLastCalledWith("vantelo:project:delete", { schemaVersion: 1, projectId: "a" })
  await expect(api.vanteloProjects.open(" ")).rejects.toThrow("projectId")
  // Template calls throw at once, while project calls reject their promise, hence the two kinds of
  // expectation.
  expect(() => api.vanteloTemplates.pause("a/b")).toThrow("draftId")
  // Only the deletion got through; both broken requests stopped before `invoke`.
  expect(invoke).toHaveBeenCalledOnce()
})

it("hands on no answer that breaks its schema", async () => {
  const { api, invoke } = connect()
  // Well formed but for the missing version, which is enough to have it refused.
  invoke.mockResolvedValue({ ok: true, data: { projects: [] } })
  await expect(api.vanteloProjects.list()).rejects.toThrow("schemaVersion")
  invoke.mockResolvedValue(failure("SOMETHING_ELSE"))
  await expect(api.vanteloProjects.list()).rejects.toThrow("code")
})

const thinking = { schemaVersion: 1, projectId: "a", sessionId: "s", phase: "tool", at: "2026-03-01T09:00:00Z" }
const { subscribe, unsubscribe } = VANTELO_AGENT_THINKING_IPC

it("a page that leaves before its subscription is granted gets no event, and is signed off afterwards", async () => {
  const { api, invoke, send, listening } = connect()
  // Keeps the request for the subscription open, so that the page can leave in the meantime.
  const granted = Promise.withResolvers<unknown>()
  invoke.mockReturnValueOnce(granted.promise)
  const [onEvent, onFailure] = [vi.fn(), vi.fn()]
  const leave = api.vanteloAgentThinking.subscribe("a", onEvent, onFailure)
  // Events are already heard while the request is open.
  send(VANTELO_AGENT_THINKING_EVENT.name, thinking)
  // This time lacks its zone, so the event breaks the schema and goes to `onFailure` instead of
  // `onEvent`.
  send(VANTELO_AGENT_THINKING_EVENT.name, { ...thinking, at: "2026-03-01T09:00:00" })
  expect(onEvent.mock.calls).toEqual([[thinking]])
  expect(onFailure).toHaveBeenCalledOnce()

  leave()
  // Listening ends at once, without waiting for the main process.
  expect(listening(VANTELO_AGENT_THINKING_EVENT.name)).toBe(0)
  invoke.mockResolvedValue(success({ subscribed: false }))
  // Still one call: the sign-off waits for the answer, because only a subscription that was
  // granted has to be withdrawn.
  expect(invoke).toHaveBeenCalledOnce()
  granted.resolve(success({ subscribed: true }))
  await settled()
  expect(invoke.mock.calls.map(([channel]) => channel)).toEqual([subscribe.name, unsubscribe.name])
})

it("a refused subscription is told once, and never withdrawn", async () => {
  const { api, invoke } = connect()
  invoke.mockResolvedValue(failure("SUBSCRIPTION_FAILED"))
  const onFailure = vi.fn()
  const leave = api.vanteloAgentThinking.subscribe("a", () => {}, onFailure)
  await settled()
  leave()
  await settled()
  // The code of the refusal becomes the message of the error.
  expect(onFailure.mock.calls).toEqual([[new Error("SUBSCRIPTION_FAILED")]])
  // Leaving afterwards sends nothing, as there is no subscription to end.
  expect(invoke).toHaveBeenCalledOnce()
})

it("pages learn of an engine on this machine only", () => {
  const { api, send } = connect()
  const [onConnection, onInvalid] = [vi.fn(), vi.fn()]
  const leave = api.sidecarConnection.subscribe(onConnection, onInvalid)
  const connection = { url: "http://127.0.0.1:4096", username: null, password: null }
  send(VANTELO_SIDECAR_CONNECTION_EVENT.name, connection)
  // The same connection with a host that isn't this machine: it goes to `onInvalid`, and the page
  // never sees it.
  send(VANTELO_SIDECAR_CONNECTION_EVENT.name, { ...connection, url: "http://192.168.0.2:4096" })
  leave()
  // Sent after leaving, so it must not add a second call to `onConnection`.
  send(VANTELO_SIDECAR_CONNECTION_EVENT.name, connection)
  expect(onConnection.mock.calls).toEqual([[connection]])
  expect(onInvalid).toHaveBeenCalledOnce()
})

it("all who follow the updater share one subscription, and newcomers hear the last state at once", async () => {
  const { api, invoke, send } = connect()
  const asked = () => invoke.mock.calls.map(([channel]) => channel)
  const [first, second] = [vi.fn(), vi.fn()]
  const leaveFirst = await api.updater.subscribe(first)
  send("updater-state", { status: "checking" })
  // The second follower is given the remembered "checking" without another request.
  const leaveSecond = await api.updater.subscribe(second)
  expect([first, second].map(({ mock }) => mock.calls)).toEqual([
    [[{ status: "checking" }]],
    [[{ status: "checking" }]],
  ])
  leaveFirst()
  // Leaving twice counts once. Were it counted again, the shared subscription would end while the
  // second follower still needs it.
  leaveFirst()
  expect(asked()).toEqual(["updater-subscribe"])
  leaveSecond()
  // Only the last follower to leave ends the subscription.
  expect(asked()).toEqual(["updater-subscribe", "updater-unsubscribe"])

  // A failed subscription must not be kept: the next follower asks anew, which makes two further
  // requests after the first two.
  invoke.mockRejectedValueOnce(new Error("closed"))
  await expect(api.updater.subscribe(first)).rejects.toThrow("closed")
  await api.updater.subscribe(first)
  expect(asked().slice(2)).toEqual(["updater-subscribe", "updater-subscribe"])
})
