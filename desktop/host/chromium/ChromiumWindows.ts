import { randomUUID } from "node:crypto"
import type { HostWindow, PageGone, WindowOptions, Windows } from "../port/HostWindow.ts"
import type { ChannelRegistry } from "./ChannelRegistry.ts"
import { ChromiumWindow } from "./ChromiumWindow.ts"
import type { Frame } from "./Companion.ts"
import { quietly } from "./DevTools.ts"
import type { OpenedWindow } from "./FirstWindow.ts"
import { hostPage, isPage } from "./pageAddress.ts"
import type { AskingWindows } from "./PageServer.ts"
import type { ParcelOffice } from "./ParcelOffice.ts"
import type { RunningBrowser } from "./RunningBrowser.ts"
import type { Target, Targets } from "./Targets.ts"

export interface WindowsEvents {
  pageCrashed(window: HostWindow, details: PageGone): void
  lastWindowClosed(): void
}

const defaultSize = { width: 1280, height: 800 }

export class ChromiumWindows implements Windows, AskingWindows {
  readonly #start: () => Promise<RunningBrowser>
  readonly #channels: ChannelRegistry
  readonly #parcels: ParcelOffice
  readonly #events: WindowsEvents
  readonly #open = new Map<string, ChromiumWindow>()
  /** The tabs that aren't the application's and whose addresses it has heard of. */
  readonly #told = new Set<string>()
  #targets: Targets | undefined
  #first: string | undefined

  constructor(
    start: () => Promise<RunningBrowser>,
    channels: ChannelRegistry,
    parcels: ParcelOffice,
    events: WindowsEvents,
  ) {
    this.#start = start
    this.#channels = channels
    this.#parcels = parcels
    this.#events = events
  }

  all(): readonly HostWindow[] {
    return [...this.#open.values()]
  }

  focused(): HostWindow | undefined {
    return this.all().find((window) => window.isFocused())
  }

  async open(options: WindowOptions): Promise<HostWindow> {
    const { backgroundColor, bridge, bounds = {}, state = "normal" } = options
    const running = await this.#start()
    const { devTools, companion } = running
    const first = await running.first?.take(devTools, { ...defaultSize, ...bounds })
    const { targetId, ...opened } = first ?? (await openWindow(running, options))
    const [session, frame] = await Promise.all([devTools.attach(targetId), opened.frame])
    const window = new ChromiumWindow({
      devTools,
      companion,
      session,
      targetId,
      frame,
      channels: this.#channels,
      parcels: this.#parcels,
    })
    this.#open.set(targetId, window)
    if (session.closed) this.#gone(targetId)
    await window.page.prepare(bridge)
    window.setBackgroundColor(backgroundColor)
    // It nearly always is where it belongs, and its page doesn't wait for the rest.
    if (first) {
      window.once("loaded", () => running.first?.pageLoaded())
      void quietly(window.frame.settle(bounds, state))
    } else {
      await quietly(window.frame.refresh())
      if (state !== "normal") await window.setState(state)
    }
    return window
  }

  /** Keeps the windows informed of what the browser tells about them. */
  follow({ devTools: { browser }, companion, targets, first }: RunningBrowser): void {
    this.#targets = targets
    this.#first = first?.address
    companion.on("bounds", (frame) => this.#withFrame(frame)?.frame.changed(frame))
    companion.on("zoom", (id, factor) => this.#withFrame({ id })?.frame.zoomed(factor))
    companion.on("focus", (frameId) => {
      // The one that loses the focus hears of it first.
      const windows = [...this.#open.values()].toSorted((a, b) => Number(a.id === frameId) - Number(b.id === frameId))
      for (const window of windows) window.frame.focusMoved(window.id === frameId)
    })
    const judge = ({ targetInfo }: { readonly targetInfo: Target }) => {
      const { targetId, url } = targetInfo
      if (!this.#isIntruder(targetInfo)) return
      // Closed in time, it asks for no page, and nobody else would tell where it wanted to go.
      if (/^https?:/.test(url) && !isPage(url)) this.#tellLeaving(targetId, url)
      void quietly(browser.send("Target.closeTarget", { targetId }))
    }
    browser.on("Target.targetCreated", judge)
    browser.on("Target.targetInfoChanged", judge)
    browser.on("Target.targetCreated", ({ targetInfo }) => this.#followDevTools(targetInfo))
    browser.on("Target.targetCrashed", ({ targetId, status, errorCode }) => {
      const window = this.#open.get(targetId)
      if (!window) return
      window.crashed({ reason: status, exitCode: errorCode })
      this.#events.pageCrashed(window, { reason: status, exitCode: errorCode })
    })
    browser.on("Target.targetDestroyed", ({ targetId }) => {
      this.#told.delete(targetId)
      this.#gone(targetId)
      for (const window of this.#open.values()) if (window.devTools.isOpen()) void window.refreshDevTools()
    })
  }

  /** The browser is gone, and all windows with it. */
  lost(): void {
    for (const targetId of [...this.#open.keys()]) this.#closed(targetId)
    this.#events.lastWindowClosed()
  }

  prepared(frameId: string): Promise<void> {
    return this.#open.get(frameId)?.page.prepared ?? Promise.resolve()
  }

  /**
   * Refuses to load a foreign page, be it in place of the application's or in a tab that the browser's own menu opens.
   * Frames inside a page may load what they like.
   */
  refuse(frameId: string, url: string): boolean {
    if (url === this.#first || (!this.#open.has(frameId) && !this.#targets?.isPage(frameId))) return false
    this.#tellLeaving(frameId, url)
    return true
  }

  /** Whether each page that would not be left now lets go. A page that does not answer has nothing to say. */
  async letGo(): Promise<boolean> {
    const answers = await Promise.all([...this.#open.values()].map(({ page }) => page.letsGo()))
    return answers.every(Boolean)
  }

  /** Closes all windows, whatever their pages say. */
  end(): void {
    for (const window of this.#open.values()) window.end()
  }

  /** A tab of the browser's own belongs to the window that its user works in, and is told once. */
  #tellLeaving(targetId: string, url: string): void {
    const own = this.#open.get(targetId)
    if (own) return own.emit("leave-attempt", url)
    if (this.#told.has(targetId)) return
    this.#told.add(targetId)
    const windows = [...this.#open.values()]
    const window = windows.find((each) => each.isFocused()) ?? windows[0]
    window?.emit("leave-attempt", url)
  }

  #withFrame({ id }: Pick<Frame, "id">): ChromiumWindow | undefined {
    return [...this.#open.values()].find((window) => window.id === id)
  }

  #gone(targetId: string): void {
    const wasLast = this.#open.size === 1 && this.#open.has(targetId)
    this.#closed(targetId)
    if (wasLast) this.#events.lastWindowClosed()
  }

  #closed(targetId: string): void {
    const window = this.#open.get(targetId)
    this.#open.delete(targetId)
    window?.closed()
  }

  #followDevTools({ url }: Target): void {
    if (url.startsWith("devtools://")) for (const window of this.#open.values()) void window.refreshDevTools()
  }

  /** What a page opened, or the browser for a key or a menu entry of its own. */
  #isIntruder({ targetId, type, url, openerId }: Target): boolean {
    if (type !== "page" || this.#open.has(targetId)) return false
    return this.#open.has(openerId ?? "") || (browserPage.test(url) && url !== hostPage && url !== this.#first)
  }
}

const openWindow = async ({ targets, companion }: RunningBrowser, options: WindowOptions): Promise<OpenedWindow> => {
  const { title, backgroundColor, bounds } = options
  const mark = randomUUID()
  // A page of the companion's, because its process is running already.
  const url = `placeholder.html?${new URLSearchParams({ title, color: backgroundColor, mark })}`
  const size = { width: bounds?.width ?? defaultSize.width, height: bounds?.height ?? defaultSize.height }
  const opened = targets.find((target) => target.url.includes(mark))
  const frame = await companion.createWindow({ type: "popup", url, ...size, left: bounds?.x, top: bounds?.y })
  return { frame, targetId: (await opened).targetId }
}

/** Other windows and dialogs of the host's own begin with a page that has no such address. */
const browserPage = /^(https?|file|chrome|view-source):/
