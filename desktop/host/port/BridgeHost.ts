import type { Unsubscribe } from "./Events.ts"

/** What a window's bridge script finds as the global `host`. Scripts of the page never see it. */
export interface BridgeHost {
  invoke(channel: string, ...values: readonly unknown[]): Promise<unknown>
  send(channel: string, ...values: readonly unknown[]): void
  on(channel: string, listener: (...payload: readonly any[]) => void): Unsubscribe
  /**
   * Gives the page a frozen global: objects, functions, promises and callbacks cross in both directions. Call it while
   * the bridge script runs, so that the page's first script finds the global.
   */
  publish(name: string, value: unknown): void
  /** Where a file lies that the user dropped on the page or chose in it; "" for one that the page made itself. */
  pathForFile(file: File): string
}
