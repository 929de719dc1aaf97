import type { Channel, ChannelInput, ChannelResponse } from "@vantelo/contracts/channel"
import { VANTELO_DESKTOP_API_VERSION } from "@vantelo/contracts/envelope"
import type { BridgeHost } from "../../host/Host.ts"

/** What a caller fills in. The version comes from here. */
export type Fields<C extends Channel> = Omit<ChannelInput<C>, "schemaVersion">

/** Puts a question to the main process. A foreseen failure is an answer too. */
export type Ask = <C extends Channel>(channel: C, fields: Fields<C>) => Promise<ChannelResponse<C>>

/** Checks both ways by the channel's schemas. What breaks that of the request throws at once, and is never sent. */
export const createAsk =
  (invoke: BridgeHost["invoke"]): Ask =>
  (channel, fields) => {
    const request = channel.request.parse({ schemaVersion: VANTELO_DESKTOP_API_VERSION, ...fields })
    return invoke(channel.name, request).then((answer) => channel.response.parse(answer) as never)
  }
