import type { ChannelCall, HostWindow } from "../../host/Host.ts"
import { application } from "../application.ts"
import { isRendererUrl } from "./rendererAddress.ts"

type Handler = (window: HostWindow, ...values: readonly any[]) => unknown

/**
 * Only a live window that shows one of our own pages may call. Frames and foreign pages have no way to do so in the first
 * place; what is left are calls that were on their way while the window closed or the page went.
 */
const isTrusted = ({ window }: ChannelCall) => !window.isDestroyed() && isRendererUrl(window.url())

export const assertTrustedMainFrame = (call: ChannelCall): void => {
  if (!isTrusted(call)) throw new Error("Invalid IPC sender")
}

/** Answers the pages' requests on a channel. */
export const handle = (channel: string, handler: Handler): void =>
  void application().host.channels.handle(channel, (call, ...values) => {
    assertTrustedMainFrame(call)
    return handler(call.window, ...values)
  })

/** Hears the pages' messages on a channel, which nobody waits for. */
export const listen = (channel: string, listener: Handler): void =>
  void application().host.channels.listen(channel, (call, ...values) => {
    if (isTrusted(call)) listener(call.window, ...values)
  })
