import { setTimeout as pause } from "node:timers/promises"
import type { FirstWindowLook } from "../port/Application.ts"
import type { Bounds } from "../port/HostWindow.ts"
import type { Frame } from "./Companion.ts"
import { type DevTools, type DevToolsSession, quietly } from "./DevTools.ts"
import { escapeHtml } from "./DialogWindows.ts"
import { LoopbackServer } from "./LoopbackServer.ts"
import type { Targets } from "./Targets.ts"

export interface OpenedWindow {
  readonly targetId: string
  readonly frame: Frame | Promise<Frame>
}

type Size = Pick<Bounds, "width" | "height">

/** It is there as soon as the browser answers. One that opens none gets another window in its place. */
const patience = 1_000

/**
 * The empty window that the browser opens while it starts, long before it could open another one. Who asks first for a
 * window gets this one.
 */
export class FirstWindow {
  readonly address: string
  readonly #server: LoopbackServer
  #taken = false

  private constructor(address: string, server: LoopbackServer) {
    this.address = address
    this.#server = server
  }

  /**
   * The address is the window's title until its page is there, and the name under which the browser remembers its
   * place. Everything below "localhost" leads to this machine.
   */
  static async prepare({ title, backgroundColors: { light, dark } }: FirstWindowLook): Promise<FirstWindow> {
    const style = `html{background:${light}}@media(prefers-color-scheme:dark){html{background:${dark}}}`
    const page = `<!doctype html><title>${escapeHtml(title)}</title><style>${style}</style>`
    const server = new LoopbackServer((_request, response) => {
      response.writeHead(200, { "content-type": "text/html; charset=utf-8" }).end(page)
    })
    const { port } = new URL(await server.address())
    const name = title.toLowerCase().replaceAll(/[^a-z\d]+/g, "-")
    return new FirstWindow(`http://${name}.localhost:${port}/`, server)
  }

  get launchArguments(): readonly string[] {
    // Or the browser would end with this window, while the application may still have something to say.
    return [`--app=${this.address}`, "--keep-alive-for-test"]
  }

  /** Undefined if somebody has it already, or the browser did not open it. */
  async take({ browser }: DevTools, targets: Targets, size: Size): Promise<OpenedWindow | undefined> {
    if (this.#taken) return undefined
    this.#taken = true
    const opened = targets.find(({ url }) => url === this.address)
    const target = await Promise.race([opened, pause(patience, undefined, { ref: false })])
    this.#server.close()
    return target && { targetId: target.targetId, frame: sizedFrame(browser, target.targetId, size) }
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
