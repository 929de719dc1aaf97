import { Emitter } from "../Emitter.ts"
import type { Bounds, EditCommand, HostWindow, PageGone, WindowEvents, WindowState } from "../port/HostWindow.ts"
import type { ChannelRegistry } from "./ChannelRegistry.ts"
import { ChromiumDebugger } from "./ChromiumDebugger.ts"
import type { Companion, Frame } from "./Companion.ts"
import { type DevTools, type DevToolsSession, quietly } from "./DevTools.ts"
import type { ParcelOffice } from "./ParcelOffice.ts"
import { WindowFrame } from "./WindowFrame.ts"
import { WindowPage } from "./WindowPage.ts"

export interface WindowParts {
  readonly devTools: DevTools
  readonly companion: Companion
  readonly channels: ChannelRegistry
  readonly parcels: ParcelOffice
  readonly session: DevToolsSession
  readonly targetId: string
  readonly frame: Frame
}

export class ChromiumWindow extends Emitter<WindowEvents> implements HostWindow {
  readonly id: number
  readonly targetId: string
  readonly frame: WindowFrame
  readonly page: WindowPage
  readonly debugger: ChromiumDebugger
  readonly #devTools: DevTools
  #devToolsOpen = false
  #destroyed = false

  constructor({ devTools, companion, channels, parcels, session, targetId, frame }: WindowParts) {
    super()
    this.id = frame.id
    this.targetId = targetId
    this.frame = new WindowFrame(companion, this, frame)
    this.page = new WindowPage(session, targetId, parcels, this, (message, reply) => {
      void channels.receive(this, message, reply)
    })
    this.debugger = new ChromiumDebugger(devTools, targetId)
    this.#devTools = devTools
    this.debugger.on("detached", () => void quietly(this.page.background.restore()))
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  url(): string {
    return this.page.address
  }

  load(url: string): Promise<void> {
    return this.page.load(url)
  }

  reload(): void {
    this.page.reload()
  }

  send(channel: string, ...payload: readonly unknown[]): void {
    this.page.line.send({ channel, values: payload })
  }

  close(): void {
    this.frame.close()
  }

  end(): void {
    void quietly(this.#devTools.browser.send("Target.closeTarget", { targetId: this.targetId }))
  }

  show(): void {
    void quietly(this.frame.bringBack())
  }

  focus(): void {
    void this.frame.focus()
  }

  isFocused(): boolean {
    return this.frame.focused && !this.#destroyed
  }

  bounds(): Bounds {
    return this.frame.bounds
  }

  setBounds(bounds: Partial<Bounds>): Promise<void> {
    return this.frame.moveTo(bounds)
  }

  state(): WindowState {
    return this.frame.state
  }

  setState(state: WindowState): Promise<void> {
    return this.frame.turnInto(state)
  }

  setBackgroundColor(color: string): void {
    void quietly(this.page.background.set(color))
  }

  zoom(): number {
    return this.frame.zoom
  }

  setZoom(factor: number): Promise<void> {
    return this.frame.zoomTo(factor)
  }

  edit(command: EditCommand): void {
    this.page.edit(command)
  }

  callStack(): Promise<string> {
    return this.page.callStack()
  }

  readonly devTools = {
    isOpen: () => this.#devToolsOpen,
    toggle: () => void quietly(this.#toggleDevTools()),
  }

  async refreshDevTools(): Promise<void> {
    this.#devToolsOpen = (await this.#devToolsTarget()) !== undefined
    if (!this.#devToolsOpen) await quietly(this.page.background.restore())
  }

  crashed(details: PageGone): void {
    this.page.line.cut()
    this.emit("gone", details)
  }

  closed(): void {
    this.#destroyed = true
    this.emit("closed")
  }

  async #toggleDevTools(): Promise<void> {
    const open = await this.#devToolsTarget()
    if (open === undefined) await this.#devTools.browser.send("Target.openDevTools", { targetId: this.targetId })
    else await this.#devTools.browser.send("Target.closeTarget", { targetId: open })
  }

  async #devToolsTarget(): Promise<string | undefined> {
    const { browser } = this.#devTools
    return (await quietly(browser.send("Target.getDevToolsTarget", { targetId: this.targetId })))?.targetId
  }
}
