import { setTimeout as pause } from "node:timers/promises"
import type { Emitter } from "../Emitter.ts"
import type { Bounds, WindowEvents, WindowState } from "../port/HostWindow.ts"
import type { Companion, Frame } from "./Companion.ts"
import { quietly } from "./DevTools.ts"

/** The outside of a window: where it is, in which state, and how large it shows its page. */
export class WindowFrame {
  readonly id: number
  readonly #companion: Companion
  readonly #events: Emitter<WindowEvents>
  #frame: Frame
  #focused: boolean
  #zoom = 1

  constructor(companion: Companion, events: Emitter<WindowEvents>, frame: Frame) {
    this.id = frame.id
    this.#companion = companion
    this.#events = events
    this.#frame = frame
    this.#focused = frame.focused
  }

  get bounds(): Bounds {
    const { left, top, width, height } = this.#frame
    return { x: left, y: top, width, height }
  }

  get state(): WindowState {
    return this.#frame.state
  }

  get focused(): boolean {
    return this.#focused
  }

  get zoom(): number {
    return this.#zoom
  }

  moveTo({ x, y, width, height }: Partial<Bounds>): Promise<void> {
    return this.#update({ left: x, top: y, width, height })
  }

  /** Resolves when the system has done it, or won't. */
  async turnInto(state: WindowState): Promise<void> {
    await this.#update({ state })
    for (let looks = 0; looks < 20 && this.state !== state; looks++) {
      await pause(50)
      await quietly(this.refresh())
    }
  }

  /** Not every system tells that it has minimised a window. */
  async bringBack(): Promise<void> {
    await this.refresh()
    if (this.state === "minimized") await this.turnInto("normal")
  }

  focus(): Promise<void> {
    return this.#update({ focused: true })
  }

  close(): void {
    void quietly(this.#companion.closeWindow(this.id))
  }

  async zoomTo(factor: number): Promise<void> {
    this.#zoom = factor
    await quietly(this.#companion.zoom(this.id, factor))
  }

  /** With each new page the browser goes back to the natural size. */
  zoomed(factor: number): void {
    if (factor === 1 && this.#zoom !== 1) void this.zoomTo(this.#zoom)
  }

  /** For a new window: the system may have placed and focused it before anyone listened. */
  async refresh(): Promise<void> {
    const frame = await this.#companion.window(this.id)
    this.changed(frame)
    this.focusMoved(frame.focused)
  }

  /** Puts a window where it belongs that was there before anybody had asked for it. */
  async settle(place: Partial<Bounds>, state: WindowState): Promise<void> {
    await this.refresh()
    const isThere = Object.entries(place).every(([side, value]) => this.bounds[side as keyof Bounds] === value)
    if (this.state === state && (isThere || state !== "normal")) return
    // A large window has no other place, and needs one to shrink to.
    if (this.state !== "normal") await this.turnInto("normal")
    if (!isThere) await this.moveTo(place)
    if (state !== "normal") await this.turnInto(state)
  }

  changed(frame: Frame): void {
    const { state } = this.#frame
    this.#frame = frame
    this.#events.emit("bounds", this.bounds)
    if (state !== frame.state) this.#events.emit("state", frame.state)
  }

  focusMoved(focused: boolean): void {
    if (focused === this.#focused) return
    this.#focused = focused
    this.#events.emit(focused ? "focus" : "blur")
  }

  async #update(changes: object): Promise<void> {
    const frame = await quietly(this.#companion.updateWindow(this.id, changes))
    if (frame) this.changed(frame)
  }
}
