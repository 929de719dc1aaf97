import type { Events } from "./Events.ts"
import type { PageDebugger } from "./PageDebugger.ts"

export interface Windows {
  /** Opens a window at once, in its background colour, and resolves when a page can be loaded into it. */
  open(options: WindowOptions): Promise<HostWindow>
  /** In the order of opening. */
  all(): readonly HostWindow[]
  focused(): HostWindow | undefined
}

export interface WindowOptions {
  readonly title: string
  /** Shown until the first page has painted. */
  readonly backgroundColor: string
  /**
   * Source text of the script that runs before the scripts of every page, in a context of its own. It finds a
   * `BridgeHost` as the global `host`, and is the page's only way to the application.
   */
  readonly bridge: string
  readonly bounds?: Partial<Bounds> | undefined
  readonly state?: WindowState | undefined
}

/** Of the whole window with its frame, in the screen's logical pixels. */
export interface Bounds {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export type WindowState = "normal" | "minimized" | "maximized" | "fullscreen"

export type EditCommand = "undo" | "redo" | "cut" | "copy" | "paste" | "delete" | "selectAll"

/**
 * A window and the page in it. Asking anything of a window that is gone does nothing and never fails, so nobody needs
 * to check first.
 */
export interface HostWindow extends Events<WindowEvents> {
  /** Never used twice within a run. */
  readonly id: number
  isDestroyed(): boolean

  /** The page's address, such as "qz://renderer/index.html". */
  url(): string
  /** Shows one of the application's pages. A failure is reported as `load-failed`. */
  load(url: string): Promise<void>
  reload(): void
  /** Sends an event to the listeners that the bridge has on this channel. */
  send(channel: string, ...payload: readonly unknown[]): void

  /** Closes the window as its user would: a page may refuse through `beforeunload`, without a question. */
  close(): void
  /** Brings it into view if it is minimised. */
  show(): void
  focus(): void
  isFocused(): boolean
  bounds(): Bounds
  setBounds(bounds: Partial<Bounds>): Promise<void>
  state(): WindowState
  setState(state: WindowState): Promise<void>
  setBackgroundColor(color: string): void
  /** 1 is the natural size. */
  zoom(): number
  setZoom(factor: number): Promise<void>
  /** What the edit menu does, on whatever has the focus in the page. */
  edit(command: EditCommand): void

  readonly devTools: {
    isOpen(): boolean
    toggle(): void
  }
  readonly debugger: PageDebugger
  /** The call stack of the page's running script, one "at" line for each call. It answers while the page hangs. */
  callStack(): Promise<string>
}

export interface WindowEvents {
  closed: []
  /** The page has finished loading: once after each `load`, reload and restart after a crash. */
  loaded: []
  /** The first page has drawn its first frame. */
  painted: []
  "load-failed": [failure: LoadFailure]
  /** The page's process has ended. The window stays, empty, until the page is reloaded. */
  gone: [details: PageGone]
  /** The page has not reacted for some seconds. */
  unresponsive: []
  responsive: []
  console: [message: ConsoleMessage]
  /** The bridge script threw, at its start or later. */
  "bridge-failed": [error: Error]
  focus: []
  blur: []
  bounds: [bounds: Bounds]
  state: [state: WindowState]
  /** The user pinched, or turned the wheel with the Control key held, and the page left it unused. Nothing zoomed. */
  "zoom-gesture": [direction: "in" | "out"]
  /**
   * The page wanted to go to, or to open, an address outside the application. The window stayed where it was, and no
   * other opened.
   */
  "leave-attempt": [url: string]
}

export interface PageGone {
  /** "crashed", "killed", "oom" and the like. */
  readonly reason: string
  readonly exitCode: number | undefined
}

export interface LoadFailure {
  /** As in Chromium's list of network errors; -3 is a load that another one or the user cut short. */
  readonly code: number
  readonly description: string
  readonly url: string
  readonly isMainFrame: boolean
}

export interface ConsoleMessage {
  readonly level: "debug" | "info" | "warning" | "error"
  readonly message: string
  readonly line: number
  readonly source: string
}
