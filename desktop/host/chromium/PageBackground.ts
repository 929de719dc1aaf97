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
    this.#color = fromHex(color) ?? (await this.#ask(color))
    await this.restore()
  }

  /** The browser forgets the colour whenever a debugger leaves the page. */
  async restore(): Promise<void> {
    if (this.#color) await this.#session.send("Emulation.setDefaultBackgroundColorOverride", { color: this.#color })
  }

  async #ask(color: string): Promise<Color> {
    const { result } = await this.#session.send("Runtime.evaluate", { expression: read(color), returnByValue: true })
    return result.value as Color
  }
}

const fromHex = (color: string): Color | undefined => {
  if (!/^#[\da-f]{6}$/i.test(color)) return undefined
  const [r = 0, g = 0, b = 0] = [1, 3, 5].map((start) => Number.parseInt(color.slice(start, start + 2), 16))
  return { r, g, b, a: 1 }
}

/** Lets the page work out the colour by painting with it. */
const read = (color: string) => `(() => {
  const context = new OffscreenCanvas(1, 1).getContext("2d")
  context.fillStyle = ${JSON.stringify(color)}
  context.fillRect(0, 0, 1, 1)
  const [r, g, b, a] = context.getImageData(0, 0, 1, 1).data
  return { r, g, b, a: a / 255 }
})()`
