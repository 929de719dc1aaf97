import type { Events } from "./Events.ts"

/** The debugging protocol of a page, with its domains such as DOM and CSS. */
export interface PageDebugger extends Events<{ detached: [] }> {
  isAttached(): boolean
  attach(): Promise<void>
  /** Fails with the protocol's own error, or when not attached. */
  send(method: string, parameters?: object): Promise<unknown>
  detach(): Promise<void>
}
