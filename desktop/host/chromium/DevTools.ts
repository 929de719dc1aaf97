import { EventEmitter } from "node:events"
import type { Readable, Writable } from "node:stream"
import type { CDPSession } from "playwright-core"

interface Message {
  readonly id?: number
  readonly sessionId?: string
  readonly method?: string
  readonly params?: unknown
  readonly result?: unknown
  readonly error?: { readonly message: string; readonly data?: string }
}

interface PendingCommand {
  readonly method: string
  readonly sessionId: string | undefined
  readonly resolve: (result: unknown) => void
  readonly reject: (error: Error) => void
}

/** The debugging protocol's commands and events for one target, or for the browser itself. */
export class DevToolsSession {
  readonly id: string | undefined
  readonly send: CDPSession["send"]
  readonly #events = new EventEmitter().setMaxListeners(0)
  #closed = false

  constructor(id: string | undefined, send: (method: string, params: object) => Promise<unknown>) {
    this.id = id
    this.send = ((method: string, params: object = {}) => send(method, params)) as CDPSession["send"]
  }

  readonly on = ((event: string, listener: (payload: unknown) => void) =>
    this.#events.on(event, listener)) as unknown as CDPSession["on"]

  readonly off = ((event: string, listener: (payload: unknown) => void) =>
    this.#events.off(event, listener)) as unknown as CDPSession["off"]

  get closed(): boolean {
    return this.#closed
  }

  /** Runs at once if the session has ended already. */
  onClose(listener: () => void): void {
    if (this.#closed) listener()
    else this.#events.once("close", listener)
  }

  deliver(method: string, payload: unknown): void {
    this.#events.emit(method, payload)
  }

  end(): void {
    if (this.#closed) return
    this.#closed = true
    this.#events.emit("close")
  }
}

/** The browser's end of the protocol: JSON messages over two pipes, each ended by a zero byte. */
export class DevTools {
  /** Speaks to the browser as a whole. */
  readonly browser: DevToolsSession
  readonly #commands: Writable
  readonly #pending = new Map<number, PendingCommand>()
  readonly #sessions = new Map<string | undefined, DevToolsSession>()
  #lastId = 0

  constructor(commands: Writable, answers: Readable) {
    this.#commands = commands
    this.browser = this.#session(undefined)
    readMessages(answers, (message) => this.#receive(message))
    for (const stream of [commands, answers]) stream.on("error", () => this.#end()).on("close", () => this.#end())
  }

  /** The session has ended already if the target is gone by now: its user may be quicker than a busy host. */
  async attach(targetId: string): Promise<DevToolsSession> {
    const attached = await quietly(this.browser.send("Target.attachToTarget", { targetId, flatten: true }))
    return (attached && this.#sessions.get(attached.sessionId)) ?? endedSession()
  }

  #session(id: string | undefined): DevToolsSession {
    const known = this.#sessions.get(id)
    if (known) return known
    const session = new DevToolsSession(id, (method, params) => this.#send(id, method, params))
    this.#sessions.set(id, session)
    return session
  }

  #send(sessionId: string | undefined, method: string, params: object): Promise<unknown> {
    if (this.browser.closed) return Promise.reject(new Error(`The browser is gone: ${method}`))
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { method, sessionId, resolve, reject })
      this.#commands.write(JSON.stringify({ id, method, params, sessionId }) + "\0")
    })
  }

  #receive(message: Message): void {
    if (message.id !== undefined) return this.#answer(message.id, message)
    // It comes before the answer to the one who attached, and the end of the session may come before that too.
    if (message.method === "Target.attachedToTarget") {
      this.#session((message.params as { readonly sessionId: string }).sessionId)
    }
    // Before the event itself, so that whoever hears of a closed page finds its session ended.
    if (message.method === "Target.detachedFromTarget") {
      this.#endSession((message.params as { readonly sessionId: string }).sessionId)
    }
    if (message.method !== undefined) this.#sessions.get(message.sessionId)?.deliver(message.method, message.params)
  }

  #answer(id: number, { error, result }: Message): void {
    const command = this.#pending.get(id)
    this.#pending.delete(id)
    if (error) command?.reject(new Error([command.method, error.message, error.data].filter(Boolean).join(": ")))
    else command?.resolve(result)
  }

  #endSession(sessionId: string | undefined): void {
    for (const [id, command] of this.#pending) {
      if (command.sessionId === sessionId) this.#answer(id, { error: { message: "The target is gone" } })
    }
    this.#sessions.get(sessionId)?.end()
    this.#sessions.delete(sessionId)
  }

  #end(): void {
    const sessions = [...this.#sessions.keys()]
    // The browser's own session last: whoever hears of its end finds everything else ended.
    for (const id of sessions.toReversed()) this.#endSession(id)
  }
}

const endedSession = () => {
  const session = new DevToolsSession(undefined, () => Promise.reject(new Error("The target is gone")))
  session.end()
  return session
}

const readMessages = (answers: Readable, receive: (message: Message) => void) => {
  let begun: Buffer[] = []
  answers.on("data", (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...begun, chunk.subarray(start, end)]).toString("utf8")
      begun = []
      start = end + 1
      try {
        receive(JSON.parse(text) as Message)
      } catch (error) {
        // Some listener's fault. It is reported as such, but the messages behind this one are not lost.
        queueMicrotask(() => {
          throw error
        })
      }
    }
    if (start < chunk.length) begun.push(chunk.subarray(start))
  })
}

/** For commands whose target may be gone by now, when that changes nothing. */
export const quietly = <Result>(command: Promise<Result>): Promise<Result | undefined> => command.catch(() => undefined)
