import type { Unsubscribe } from "./Events.ts"
import type { HostWindow } from "./HostWindow.ts"

/**
 * Where calls of the pages arrive, in the order in which they were made. Only the main frame of a live window that shows
 * one of the application's own pages has a way to call; foreign pages and frames have none. The values are what a page
 * sent, so check them. JSON values and byte arrays cross; `undefined` arrives as null.
 */
export interface Channels {
  /**
   * Answers requests. A handler that throws rejects the page's call with the message, and with nothing else of the
   * error. A channel has one handler.
   */
  handle<Values extends readonly unknown[]>(
    channel: string,
    handler: (call: ChannelCall, ...values: Values) => unknown,
  ): Unsubscribe
  /** Receives messages that expect no answer. */
  listen<Values extends readonly unknown[]>(
    channel: string,
    listener: (call: ChannelCall, ...values: Values) => void,
  ): Unsubscribe
}

export interface ChannelCall {
  readonly window: HostWindow
}
