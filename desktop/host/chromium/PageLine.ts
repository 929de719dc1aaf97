import type { EditCommand } from "../port/HostWindow.ts"
import { bridgeWorld, longestText } from "./bridgeScripts.ts"
import { quietly, type DevToolsSession } from "./DevTools.ts"
import { pageOrigin } from "./pageAddress.ts"
import { pack, unpack, unwrap, wrap } from "./parcel.ts"
import type { Mailbox, ParcelOffice } from "./ParcelOffice.ts"

/** What the bridge script sends: a call, which wants an answer, an event, or a signal to the host itself. */
export interface PageMessage {
  readonly call?: string
  readonly channel?: string
  readonly values?: readonly unknown[]
  readonly signal?: PageSignal
}

export type PageSignal =
  | { readonly leave: string }
  | { readonly zoom: "in" | "out" }
  | { readonly edit: EditCommand }
  | { readonly wantsPath: true }

/** Where an answer to a message has to go: the page may have been replaced in the meantime. */
export type Reply = (answer: { readonly value: unknown } | { readonly error: string }) => void

interface ScriptContext {
  readonly id: number
  readonly origin: string
  readonly name: string
  readonly auxData?: { readonly frameId?: string }
}

/**
 * The host's end of the line to the bridge script of one window. Only the bridge's world in the main frame of one of
 * the application's pages has the other end.
 */
export class PageLine {
  readonly mailbox: Mailbox
  readonly #session: DevToolsSession
  readonly #mainFrame: string
  readonly #receive: (message: PageMessage, reply: Reply) => void
  #bridge: number | undefined

  constructor(
    session: DevToolsSession,
    mainFrame: string,
    parcels: ParcelOffice,
    receive: (message: PageMessage, reply: Reply) => void,
  ) {
    this.mailbox = parcels.open(async (parcel) => {
      // Short messages come another way. The browser answers only when it has handed over those that were sent before.
      await quietly(session.send("Runtime.evaluate", { expression: "0" }))
      this.#deliver(unpack(unwrap(parcel)) as PageMessage)
    })
    session.onClose(() => this.mailbox.close())
    this.#session = session
    this.#mainFrame = mainFrame
    this.#receive = receive
    session.on("Runtime.executionContextCreated", ({ context }) => this.#meet(context))
    session.on("Runtime.executionContextDestroyed", ({ executionContextId }) => this.#lose(executionContextId))
    session.on("Runtime.executionContextsCleared", () => this.#lose(this.#bridge))
    session.on("Runtime.bindingCalled", ({ executionContextId, payload }) => {
      if (executionContextId === this.#bridge) this.#deliver(unpack({ text: payload, parts: [] }) as PageMessage)
    })
  }

  /** The context in which the bridge script runs, while there is one. */
  get bridge(): number | undefined {
    return this.#bridge
  }

  /** For a crashed page, of whose contexts the browser says no more. */
  cut(): void {
    this.#lose(this.#bridge)
  }

  /** An event for a page that isn't there yet, or no longer, is lost. */
  send(message: object, context = this.#bridge): void {
    if (context === undefined || context !== this.#bridge) return
    const packed = pack(message)
    const fits = packed.parts.length === 0 && packed.text.length <= longestText
    const text = fits ? packed.text : JSON.stringify({ ...headOf(message), parcel: this.mailbox.keep(wrap(packed)) })
    const functionDeclaration = "function (text) { hostDoors.receive(text) }"
    const values = [{ value: text }]
    void quietly(
      this.#session.send("Runtime.callFunctionOn", {
        functionDeclaration,
        arguments: values,
        executionContextId: context,
        silent: true,
      }),
    )
  }

  #deliver(message: PageMessage): void {
    const context = this.#bridge
    this.#receive(message, (answer) => {
      if (message.call !== undefined) this.send({ call: message.call, ...answer }, context)
    })
  }

  #meet(context: ScriptContext): void {
    const isBridge = context.name === bridgeWorld && context.auxData?.frameId === this.#mainFrame
    if (isBridge && context.origin === pageOrigin) this.#bridge = context.id
  }

  #lose(context: number | undefined): void {
    if (context !== this.#bridge) return
    this.#bridge = undefined
    this.mailbox.empty()
  }
}

const headOf = (message: object) => ("call" in message ? { call: message.call } : {})
