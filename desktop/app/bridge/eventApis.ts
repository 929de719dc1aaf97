/*
 * Subscribes pages to two event channels and checks each payload against a schema before a
 * callback gets it. Both APIs go through `follow`; the connection one only listens, while the one
 * for agent thinking also asks the main process to start and stop sending for a project.
 */
import {
  type AgentThinkingEvent,
  agentThinkingSubscriptionRequestSchema,
  requireSubscriptionResponse,
  VANTELO_AGENT_THINKING_EVENT,
  VANTELO_AGENT_THINKING_IPC as thinking,
} from "@vantelo/contracts/agentEvents"
import type { EventChannel } from "@vantelo/contracts/channel"
import { type ServerReadyData, VANTELO_SIDECAR_CONNECTION_EVENT } from "@vantelo/contracts/sidecarConnection"
import type * as z from "zod"
import type { BridgeHost, Unsubscribe } from "../../host/Host.ts"

type Failed = (error: unknown) => void

/** Hands on what keeps to the channel's schema; the rest is a failure, and later events still arrive. */
const follow = <Payload extends z.ZodType>(
  { on }: Pick<BridgeHost, "on">,
  { name, payload }: EventChannel<Payload>,
  onEvent: (event: z.output<Payload>) => void,
  onFailure: Failed,
): Unsubscribe =>
  on(name, (value) => {
    const event = payload.safeParse(value)
    // The callback gets the parsed output and not the raw value, so whatever the schema changes or
    // strips is already done.
    if (event.success) onEvent(event.data)
    else onFailure(event.error)
  })

export const createVanteloSidecarConnectionApi = (host: Pick<BridgeHost, "on">) => ({
  subscribe: (onConnection: (connection: ServerReadyData) => void, onInvalid: Failed): Unsubscribe =>
    follow(host, VANTELO_SIDECAR_CONNECTION_EVENT, onConnection, onInvalid),
})

export const createVanteloAgentThinkingApi = (host: Pick<BridgeHost, "invoke" | "on">) => ({
  subscribe(projectId: string, onEvent: (event: AgentThinkingEvent) => void, onFailure: Failed): Unsubscribe {
    // An unfit `projectId` throws to the caller here, before anything is listened to or sent.
    const request = agentThinkingSubscriptionRequestSchema.parse({ schemaVersion: 1, projectId })
    // A rejected invoke or an unfit response goes to `onFailure` and counts as false, so leaving
    // later doesn't unsubscribe what never began.
    const ask = async ({ name }: { readonly name: string }) => {
      try {
        return requireSubscriptionResponse(await host.invoke(name, request)).subscribed
      } catch (error) {
        onFailure(error)
        return false
      }
    }
    // Listening starts before the request, or events sent right after it could be lost.
    const stopListening = follow(host, VANTELO_AGENT_THINKING_EVENT, onEvent, onFailure)
    const subscribed = ask(thinking.subscribe)
    return () => {
      stopListening()
      // Whoever leaves early is subscribed all the same, a moment later.
      void subscribed.then((isSubscribed) => isSubscribed && ask(thinking.unsubscribe))
    }
  },
})
