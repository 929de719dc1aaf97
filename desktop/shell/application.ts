import type { Host } from "../host/Host.ts"

/** What everything in the shell may ask about the application that it runs in. */
export interface RunningApplication {
  readonly host: Host
  readonly name: string
  readonly version: string
  /** Whether this is an installed build, and not the source tree. */
  readonly packaged: boolean
  /** The application's own folder. */
  readonly userData: string
}

let running: RunningApplication | undefined

/** Said once by the entry, before it calls anything else here. */
export const setApplication = (application: RunningApplication | undefined): void => {
  running = application
}

export const application = (): RunningApplication => {
  if (!running) throw new Error("The entry has not said yet which application this is")
  return running
}
