import type { Events } from "./Events.ts"
import type { HostWindow, PageGone } from "./HostWindow.ts"
import type { ProcessGone } from "./UtilityProcess.ts"

/** The life of the application as a whole: one instance, its start and its end. */
export interface Application extends Events<ApplicationEvents> {
  /**
   * Whether this is the first running instance on its user-data folder. If not, the first one receives this one's
   * arguments as `second-instance`, and all that is left to do is `quit()`.
   */
  requestSingleInstanceLock(): boolean
  /** Starts whatever shows windows. Resolves when all of it is ready; calling it again awaits the same start. */
  start(options?: StartOptions): Promise<void>
  /**
   * Ends the application. Pages with unsaved work get a few seconds to save it, `before-quit` may hold the end back,
   * then all windows close and the process exits.
   */
  quit(): void
  /** Has the application started anew, with the same arguments, when this process ends. Call `quit()` after it. */
  relaunch(options?: RestartOptions): void
  /** Makes the system open addresses of this scheme with this application. False where that is not available. */
  registerScheme(scheme: string): Promise<boolean>
  /** Names and versions of the runtime's components. That of the windows is known after `start()`. */
  readonly versions: Readonly<Record<string, string>>
}

export interface StartOptions {
  /** Whether an empty window comes with the start. The first `windows.open` gets it, and saves half a second. */
  readonly showsWindow?: boolean
}

export interface RestartOptions {
  /** The file that takes what the new process writes to its error output, which nobody would see. */
  readonly errors?: string | undefined
}

export interface ApplicationEvents {
  /** Another instance was started with these arguments, in this folder, and has left. */
  "second-instance": [commandLine: readonly string[], folder: string]
  /** The system asks to open an address of a registered scheme. Where it can't, the address comes as an argument. */
  "open-url": [url: string]
  /** The application is about to end. Who still has work to do holds it back, and calls `quit()` again afterwards. */
  "before-quit": [attempt: { hold(): void }]
  /** Nothing can hold the end back any more: the windows close now. */
  "will-quit": []
  /** The user logs out or the machine shuts down; seconds are left. The host quits by itself afterwards. */
  "session-end": []
  /** A utility process ended that nobody had asked to end. */
  "child-process-gone": [details: ProcessGone]
  /** A page's process ended, as `gone` of its window tells too. */
  "render-process-gone": [window: HostWindow, details: PageGone]
  /**
   * What shows the windows has ended unasked and took them all along. Comes before their `closed`. The host quits
   * afterwards; call `relaunch()` here to come back.
   */
  "windows-lost": [details: PageGone]
  /** The machine woke up from sleep, a few seconds ago at most. */
  resume: []
}
