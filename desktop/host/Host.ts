import type { Application } from "./port/Application.ts"
import type { Channels } from "./port/Channels.ts"
import type { Desktop } from "./port/Desktop.ts"
import type { Dialogs } from "./port/Dialogs.ts"
import type { Encryption } from "./port/Encryption.ts"
import type { Windows } from "./port/HostWindow.ts"
import type { NetworkLog } from "./port/NetworkLog.ts"
import type { Pages } from "./port/Pages.ts"
import type { UtilityProcess, UtilityProcessOptions } from "./port/UtilityProcess.ts"

export type * from "./port/Application.ts"
export type * from "./port/BridgeHost.ts"
export type * from "./port/Channels.ts"
export type * from "./port/Desktop.ts"
export type * from "./port/Dialogs.ts"
export type * from "./port/Encryption.ts"
export type * from "./port/Events.ts"
export type * from "./port/HostWindow.ts"
export type * from "./port/NetworkLog.ts"
export type * from "./port/PageDebugger.ts"
export type * from "./port/Pages.ts"
export type * from "./port/ParentPort.ts"
export type * from "./port/UtilityProcess.ts"

/**
 * All that the application asks of the system under it. The application's code depends on this and on nothing that
 * fulfils it; only the entry chooses an implementation.
 */
export interface Host {
  readonly app: Application
  readonly windows: Windows
  readonly pages: Pages
  readonly channels: Channels
  readonly dialogs: Dialogs
  readonly desktop: Desktop
  readonly encryption: Encryption
  readonly networkLog: NetworkLog
  fork(script: string, options: UtilityProcessOptions): UtilityProcess
}

export interface HostOptions {
  /** What people read: "Vantelo". */
  readonly name: string
  /** What the system knows the application by, in reverse-domain form. */
  readonly id: string
  /** The application's own folder. One instance runs on it at a time. */
  readonly userData: string
  /** Where the pages' storage and caches lie; a folder in the user-data folder by default. */
  readonly sessionData?: string | undefined
  /** Where dumps of crashed pages are kept; nothing is ever sent. */
  readonly crashDumps?: string | undefined
  /** What the pages may do without asking. They get nothing else, and nobody is asked. */
  readonly permissions?: readonly PagePermission[] | undefined
  /** What the user reads, such as "zh-CN", for the questions that the host itself asks. The system's by default. */
  readonly language?: (() => string | undefined) | undefined
  /** Lets debuggers in on this loopback port; 0 takes a free one. */
  readonly debuggingPort?: number | undefined
}

export type PagePermission = "clipboard-sanitized-write" | "notifications"
