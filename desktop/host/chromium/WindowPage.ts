import { setTimeout as pause } from "node:timers/promises"
import type { Emitter } from "../Emitter.ts"
import type { EditCommand, WindowEvents } from "../port/HostWindow.ts"
import { bridgeScripts, bridgeWorld, pageScript, type ParcelAddress } from "./bridgeScripts.ts"
import { type DevToolsSession, quietly } from "./DevTools.ts"
import { followConsole } from "./followConsole.ts"
import { watchHeartbeat } from "./Heartbeat.ts"
import { failed, networkErrorCode } from "./networkErrors.ts"
import { isPage, toBrowserAddress, toPageAddress } from "./pageAddress.ts"
import type { ParcelOffice } from "./ParcelOffice.ts"
import { PageBackground } from "./PageBackground.ts"
import { PageLine, type PageMessage, type PageSignal, type Reply } from "./PageLine.ts"
import { type CallFrame, ScriptInterrupt } from "./ScriptInterrupt.ts"

/** The inside of a window: the page, from its address to its scripts. */
export class WindowPage {
  readonly line: PageLine
  readonly background: PageBackground
  readonly #session: DevToolsSession
  readonly #mainFrame: string
  readonly #parcels: ParcelOffice
  readonly #events: Emitter<WindowEvents>
  readonly #interrupt: ScriptInterrupt
  #address = ""
  #loading = false
  #shown = false
  #painted = false
  #showsDialog = false
  #prepared = Promise.resolve()

  constructor(
    session: DevToolsSession,
    mainFrame: string,
    parcels: ParcelOffice,
    events: Emitter<WindowEvents>,
    receive: (message: PageMessage, reply: Reply) => void,
  ) {
    this.#session = session
    this.#mainFrame = mainFrame
    this.#parcels = parcels
    this.#events = events
    this.#interrupt = new ScriptInterrupt(session)
    this.background = new PageBackground(session)
    this.line = new PageLine(session, mainFrame, parcels, (message, reply) => {
      if (message.signal) this.#obey(message.signal)
      else receive(message, reply)
    })
    this.#followLoading()
    followConsole(session, events, (context) => context === this.line.bridge)
    this.#answerDialogs()
  }

  /** Resolves when each new page will find the bridge. */
  get prepared(): Promise<void> {
    return this.#prepared
  }

  /** Resolves when pages can be asked for. They come as soon as all is ready for them. */
  async prepare(bridge: string): Promise<void> {
    const parcels = { server: await this.#parcels.address(), secret: this.line.mailbox.secret }
    this.#prepared = this.#prepare(bridge, parcels)
    this.#prepared.catch(() => {})
  }

  get address(): string {
    return toPageAddress(this.#address)
  }

  async load(url: string): Promise<void> {
    this.#loading = true
    const outcome = await quietly(this.#session.send("Page.navigate", { url: toBrowserAddress(url) }))
    this.#loading = false
    if (outcome?.errorText) this.#reportFailure(outcome.errorText, url, true)
  }

  reload(): void {
    void quietly(this.#session.send("Page.reload"))
  }

  edit(command: EditCommand): void {
    void quietly(this.#session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] }))
  }

  callStack(): Promise<string> {
    return this.#interrupt.during((frames) => frames.map(describeFrame).join("\n"))
  }

  /** Whether the page would let itself be closed now. One that does not answer in time has nothing to say. */
  async letsGo(): Promise<boolean> {
    const expression = `dispatchEvent(new Event("beforeunload", { cancelable: true }))`
    const answer = quietly(this.#session.send("Runtime.evaluate", { expression }))
    return (await Promise.race([answer, pause(1_000, undefined)]))?.result.value !== false
  }

  async #prepare(bridge: string, parcels: ParcelAddress): Promise<void> {
    const session = this.#session
    const addScript = (source: string, world: object = {}) =>
      session.send("Page.addScriptToEvaluateOnNewDocument", { source, ...world })
    // A process that dies meanwhile may never answer, and the page would be waited for without end.
    const crashed = new Promise<never>((_, reject) => {
      session.on("Inspector.targetCrashed", () => reject(new Error("The process of the page has ended")))
    })
    const ready = Promise.all([
      session.send("Inspector.enable"),
      session.send("Page.enable"),
      session.send("Page.setLifecycleEventsEnabled", { enabled: true }),
      session.send("Runtime.enable"),
      session.send("Runtime.addBinding", { name: "postToHost", executionContextName: bridgeWorld }),
      session.send("Log.enable"),
      this.#interrupt.enable(),
      addScript(pageScript),
      ...bridgeScripts(bridge, parcels).map((source) => addScript(source, { worldName: bridgeWorld })),
    ])
    await Promise.race([ready, crashed])
    const isExcused = () => this.line.bridge === undefined || this.#showsDialog
    watchHeartbeat(session, isExcused, (state) => this.#events.emit(state))
  }

  #followLoading(): void {
    this.#session.on("Page.frameNavigated", ({ frame }) => {
      const isMainFrame = frame.parentId === undefined
      if (isMainFrame) this.#address = frame.url
      if (frame.unreachableUrl && !this.#loading) this.#reportFailure(failed, frame.unreachableUrl, isMainFrame)
    })
    this.#session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === this.#mainFrame) this.#address = url
    })
    this.#session.on("Page.loadEventFired", () => {
      if (!isPage(this.#address)) return
      // "Back" would lead from the first page to the placeholder.
      if (!this.#shown) void quietly(this.#session.send("Page.resetNavigationHistory"))
      this.#shown = true
      this.#events.emit("loaded")
    })
    this.#session.on("Page.lifecycleEvent", ({ name, frameId }) => {
      if (this.#painted || name !== "firstPaint" || frameId !== this.#mainFrame || !isPage(this.#address)) return
      this.#painted = true
      this.#events.emit("painted")
    })
    this.#session.on("Page.windowOpen", ({ url }) => this.#leave(url))
  }

  #answerDialogs(): void {
    this.#session.on("Page.javascriptDialogOpening", ({ type, hasBrowserHandler }) => {
      this.#showsDialog = true
      // A page that refuses to be left means it, and nobody is asked. Without a screen nobody can be asked anything.
      if (type !== "beforeunload" && hasBrowserHandler) return
      void quietly(this.#session.send("Page.handleJavaScriptDialog", { accept: type === "alert" }))
    })
    this.#session.on("Page.javascriptDialogClosed", () => (this.#showsDialog = false))
  }

  #obey(signal: PageSignal): void {
    if ("leave" in signal) this.#leave(signal.leave)
    else if ("zoom" in signal) this.#events.emit("zoom-gesture", signal.zoom)
    else if ("edit" in signal) this.edit(signal.edit)
    else void quietly(this.#tellPath())
  }

  /** The bridge script waits in a loop for the path of a file; see `pathForFile` in `page/bridgeHost.js`. */
  #tellPath(): Promise<void> {
    const context = this.line.bridge
    if (context === undefined) return Promise.resolve()
    return this.#interrupt.during(async () => {
      const file = { expression: "hostDoors.file", contextId: context }
      const { objectId = "" } = (await this.#session.send("Runtime.evaluate", file)).result
      const found = await quietly(this.#session.send("DOM.getFileInfo", { objectId }))
      await this.#session.send("Runtime.callFunctionOn", {
        functionDeclaration: "function (path) { hostDoors.path = path }",
        arguments: [{ value: found?.path ?? "" }],
        executionContextId: context,
      })
    })
  }

  #leave(url: string): void {
    if (!isPage(url)) this.#events.emit("leave-attempt", url)
  }

  #reportFailure(description: string, url: string, isMainFrame: boolean): void {
    const code = networkErrorCode(description)
    this.#events.emit("load-failed", { code, description, url: toPageAddress(url), isMainFrame })
  }
}

const describeFrame = ({ functionName, url, location }: CallFrame) => {
  const place = `${toPageAddress(url)}:${location.lineNumber + 1}:${(location.columnNumber ?? 0) + 1}`
  return `    at ${functionName || "<anonymous>"} (${place})`
}
