import type { Events } from "./Events.ts"

export interface UtilityProcessOptions {
  /** What reports of its end call it. */
  readonly serviceName: string
  /** Its whole environment; that of this process by default. */
  readonly env?: Readonly<Record<string, string | undefined>> | undefined
  readonly folder?: string | undefined
}

/**
 * A process of the application's own, which runs a script beside the main process and ends with it at the latest. The
 * script finds its end of the line with `parentPort()`. Messages are structured clones.
 */
export interface UtilityProcess extends Events<UtilityProcessEvents> {
  readonly pid: number | undefined
  postMessage(message: unknown): void
  /** Ends it at once, together with the programs that it started. */
  kill(): void
}

export interface UtilityProcessEvents {
  message: [message: unknown]
  stdout: [chunk: Uint8Array]
  stderr: [chunk: Uint8Array]
  /** It could not be started, or a message could not be sent. */
  error: [error: Error]
  /** Once, however it ended, and after its last message. A process that was killed has no code. */
  exit: [code: number | undefined]
}

export interface ProcessGone {
  readonly type: "Utility"
  readonly name: string
  readonly reason: "crashed" | "killed" | "abnormal-exit" | "launch-failed"
  readonly exitCode: number | undefined
}
