import type { DevToolsSession } from "./DevTools.ts"

interface Color {
  readonly r: number
  readonly g: number
  readonly b: number
  readonly a: number
}

/** What is seen wherever a page draws nothing, and between two pages. */
export class PageBackground {
  readonly #session: DevToolsSession
  #color: Color | undefined

  constructor(session: DevToolsSession) {
    this.#session = session
  }

  /** Any CSS colour. */
  async set(color: string): Promise<void> {
    const { result } = await this.#session.send("Runtime.evaluate", { expression: read(color), returnByValue: true })
    this.#color = result.value as Color
    await this.restore()
  }

  /** The browser forgets the colour whenever a debugger leaves the page. */
  async restore(): Promise<void> {
    if (this.#color) await this.#session.send("Emulation.setDefaultBackgroundColorOverride", { color: this.#color })
  }
}

/** Lets the page work out the colour by painting with it. */
const read = (color: string) => `(() => {
  const context = new OffscreenCanvas(1, 1).getContext("2d")
  context.fillStyle = ${JSON.stringify(color)}
  context.fillRect(0, 0, 1, 1)
  const [r, g, b, a] = context.getImageData(0, 0, 1, 1).data
  return { r, g, b, a: a / 255 }
})()`
