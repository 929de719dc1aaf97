import { Emitter } from "../Emitter.ts"
import type { PageDebugger } from "../port/PageDebugger.ts"
import { type DevTools, type DevToolsSession, quietly } from "./DevTools.ts"

/** A session of its own, so that what it enables or changes ends with it. */
export class ChromiumDebugger extends Emitter<{ detached: [] }> implements PageDebugger {
  readonly #devTools: DevTools
  readonly #targetId: string
  #session: Promise<DevToolsSession> | undefined

  constructor(devTools: DevTools, targetId: string) {
    super()
    this.#devTools = devTools
    this.#targetId = targetId
  }

  isAttached(): boolean {
    return this.#session !== undefined
  }

  async attach(): Promise<void> {
    if (this.#session) throw new Error("The debugger is attached already")
    this.#session = this.#devTools.attach(this.#targetId)
    const leave = () => (this.#session = undefined)
    this.#session.catch(leave)
    const session = await this.#session
    session.onClose(() => {
      leave()
      this.emit("detached")
    })
  }

  async send(method: string, parameters: object = {}): Promise<unknown> {
    if (!this.#session) throw new Error("The debugger is not attached")
    const session = await this.#session
    return await session.send(method as "DOM.enable", parameters)
  }

  async detach(): Promise<void> {
    const session = this.#session && (await quietly(this.#session))
    if (session?.id === undefined) return
    await quietly(this.#devTools.browser.send("Target.detachFromTarget", { sessionId: session.id }))
  }
}
