import type { DevToolsSession } from "./DevTools.ts"

export interface CallFrame {
  readonly functionName: string
  readonly url: string
  readonly location: { readonly lineNumber: number; readonly columnNumber?: number }
}

const patience = 2_000

/**
 * Makes the page's running script stand still for a moment. This works in the middle of an endless loop, but only if
 * the debugger was enabled before it began.
 */
export class ScriptInterrupt {
  readonly #session: DevToolsSession
  readonly #visits = new Set<(frames: readonly CallFrame[]) => Promise<void>>()
  #requested = false

  constructor(session: DevToolsSession) {
    this.#session = session
    session.on("Debugger.paused", ({ callFrames }) => void this.#paused(callFrames))
  }

  async enable(): Promise<void> {
    await Promise.all([
      this.#session.send("Debugger.enable"),
      // Breakpoints and `debugger` statements are for the developer tools, which bring a session of their own.
      this.#session.send("Debugger.setBreakpointsActive", { active: false }),
    ])
  }

  /** Does something while the script stands still. Fails if no script is running. */
  during<Result>(visit: (frames: readonly CallFrame[]) => Result | Promise<Result>): Promise<Result> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.#visits.delete(entry)
        reject(new Error("No script is running"))
      }, patience)
      const entry = async (frames: readonly CallFrame[]) => {
        clearTimeout(timer)
        await Promise.resolve(frames).then(visit).then(resolve, reject)
      }
      this.#visits.add(entry)
      this.#requested = true
      this.#session.send("Debugger.pause").catch(reject)
    })
  }

  async #paused(frames: readonly CallFrame[]): Promise<void> {
    // Not ours: the developer stopped it, and will let it go on.
    if (!this.#requested) return
    const visits = [...this.#visits]
    this.#visits.clear()
    await Promise.all(visits.map((visit) => visit(frames)))
    this.#requested = false
    await this.#session.send("Debugger.resume").catch(() => undefined)
  }
}
