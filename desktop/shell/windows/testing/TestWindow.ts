/*
 * Stands in for a real window in tests: it keeps address, zoom, bounds and state in memory and
 * records messages to its page. Tests play user or system by emitting events or calling "become"
 * and "close".
 */
import { Emitter } from "../../../host/Emitter.ts"
import type { Bounds, HostWindow, WindowEvents, WindowState } from "../../../host/Host.ts"

/** Of a window, what happens to it and what it was told. */
export class TestWindow extends Emitter<WindowEvents> {
  /**
   * One entry per call, each the array of all its arguments.
   */
  readonly sent: unknown[] = []
  readonly devTools = { isOpen: () => false }
  address = "qz://renderer/index.html"
  #isOpen = true
  #zoom = 1
  #bounds: Bounds = { x: 10, y: 20, width: 1280, height: 800 }
  #state: WindowState = "normal"

  isDestroyed = () => !this.#isOpen
  isFocused = () => false
  url = () => this.address
  send = (...message: unknown[]) => void this.sent.push(message)
  callStack = async () => "    at spin"
  zoom = () => this.#zoom
  setZoom = async (factor: number) => void (this.#zoom = factor)
  bounds = () => this.#bounds
  state = () => this.#state

  /** As its user does. */
  become(state: WindowState, bounds: Partial<Bounds> = {}) {
    // State and bounds are both set before either event, so listeners read the new values.
    this.#state = state
    this.#bounds = { ...this.#bounds, ...bounds }
    this.emit("bounds", this.#bounds)
    this.emit("state", state)
  }

  close() {
    // Set before the event, so listeners of "closed" already find the window destroyed.
    this.#isOpen = false
    this.emit("closed")
  }
}

/**
 * The cast promises a full window, but what the class lacks, such as "debugger", is undefined when
 * used.
 */
export const testWindow = () => new TestWindow() as TestWindow & HostWindow
