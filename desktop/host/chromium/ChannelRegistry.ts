import type { Unsubscribe } from "../port/Events.ts"
import type { ChannelCall, Channels } from "../port/Channels.ts"
import type { HostWindow } from "../port/HostWindow.ts"
import type { PageMessage, Reply } from "./PageLine.ts"

type Handler = (call: ChannelCall, ...values: readonly unknown[]) => unknown

/** Who answers which channel. */
export class ChannelRegistry implements Channels {
  readonly #handlers = new Map<string, Handler>()
  readonly #listeners = new Map<string, Set<Handler>>()

  readonly handle: Channels["handle"] = (channel, handler) => {
    if (this.#handlers.has(channel)) throw new Error(`The channel "${channel}" has a handler already`)
    this.#handlers.set(channel, handler as Handler)
    return () => void this.#handlers.delete(channel)
  }

  readonly listen: Channels["listen"] = (channel, listener): Unsubscribe => {
    const entry: Handler = (call, ...values) => (listener as Handler)(call, ...values)
    const listeners = this.#listeners.get(channel) ?? new Set()
    this.#listeners.set(channel, listeners.add(entry))
    return () => void listeners.delete(entry)
  }

  async receive(window: HostWindow, { call, channel = "", values = [] }: PageMessage, reply: Reply): Promise<void> {
    if (call === undefined) return this.#announce(window, channel, values)
    try {
      const handler = this.#handlers.get(channel)
      if (!handler) throw new Error(`Nothing answers the channel "${channel}"`)
      reply({ value: await handler({ window }, ...values) })
    } catch (error) {
      reply({ error: error instanceof Error ? error.message : String(error) })
    }
  }

  /** A listener that fails concerns nobody else: what it choked on may be all the page's doing. */
  #announce(window: HostWindow, channel: string, values: readonly unknown[]): void {
    for (const listener of [...(this.#listeners.get(channel) ?? [])]) {
      void (async () => listener({ window }, ...values))().catch(console.error)
    }
  }
}
