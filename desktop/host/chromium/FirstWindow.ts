import { setTimeout as pause } from "node:timers/promises"
import type { Bounds } from "../port/HostWindow.ts"
import type { Frame } from "./Companion.ts"
import { type DevTools, type DevToolsSession, quietly } from "./DevTools.ts"
import { windowOrigin } from "./pageAddress.ts"
import type { Target, Targets } from "./Targets.ts"

export interface OpenedWindow {
  readonly targetId: string
  readonly frame: Frame | Promise<Frame>
}

type Size = Pick<Bounds, "width" | "height">

/** It is there as soon as the browser answers. One that opens none gets another window in its place. */
const patience = 1_000

/** A page that takes longer to load isn't waited for. */
const pagePatience = 2_000

/**
 * The empty window that the browser opens while it starts, long before it could open another one. Who asks first for a
 * window gets this one. It waits for an address that never answers, because a page would only delay the application's.
 */
export class FirstWindow {
  readonly address: string
  readonly #page = Promise.withResolvers<void>()
  #opened: Promise<Target> | undefined

  /** `name` is that of the application. */
  constructor(name: string) {
    this.address = `${windowOrigin}/${name}`
  }

  /** Under which the browser remembers where the window was. */
  get place(): string {
    const { host, pathname } = new URL(this.address)
    return `${host}_${pathname}`
  }

  get launchArguments(): readonly string[] {
    // Or the browser would end with this window, while the application may still have something to say.
    return [`--app=${this.address}`, "--keep-alive-for-test"]
  }

  /** Resolves when its page is there. Whatever the browser does before would delay it. */
  async shown(): Promise<void> {
    await Promise.race([this.#page.promise, pause(pagePatience, undefined, { ref: false })])
  }

  pageLoaded(): void {
    this.#page.resolve()
  }

  /** From the start on, for its user may close it before anybody takes it. */
  expect(targets: Targets): void {
    this.#opened = targets.find(({ url }) => url === this.address)
  }

  /** Undefined if somebody has it already, or the browser did not open it. */
  async take({ browser }: DevTools, size: Size): Promise<OpenedWindow | undefined> {
    const opened = this.#opened
    if (!opened) return undefined
    this.#opened = undefined
    const target = await Promise.race([opened, pause(patience, undefined, { ref: false })])
    if (target) return { targetId: target.targetId, frame: sizedFrame(browser, target.targetId, size) }
    // Another one is there by the time that it comes.
    void quietly(opened.then(({ targetId }) => browser.send("Target.closeTarget", { targetId })))
    return undefined
  }
}

/** The browser may have had it in another size, or never. */
const sizedFrame = async (browser: DevToolsSession, targetId: string, { width, height }: Size): Promise<Frame> => {
  const window = await quietly(browser.send("Browser.getWindowForTarget", { targetId }))
  // Its user has closed it already, and whoever takes it will hear of that.
  if (!window) return { id: -1, left: 0, top: 0, width, height, state: "normal", focused: false }
  const { windowId, bounds } = window
  const { left = 0, top = 0, windowState: state = "normal" } = bounds
  const isSized = state !== "normal" || (width === bounds.width && height === bounds.height)
  if (!isSized) void quietly(browser.send("Browser.setWindowBounds", { windowId, bounds: { width, height } }))
  return { id: windowId, left, top, width, height, state, focused: true }
}
