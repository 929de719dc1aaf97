import { join } from "node:path"
import { application } from "../application.ts"
import { currentLogRunDirectory } from "../logs/runLog.ts"
import { setAppQuitting } from "./mainWindows.ts"

/** A time in which a window did not respond. */
export interface UnresponsiveEpisode {
  /** The window's id. */
  readonly window: string
  readonly durationMs: number
  /** How often the call stack of its page was taken. */
  readonly samples: number
}

let relaunch = () => {
  const { app } = application().host
  setAppQuitting()
  const logs = currentLogRunDirectory()
  app.relaunch({ errors: logs && join(logs, "restart.log") })
  app.quit()
}

let observe: (episode: UnresponsiveEpisode) => void = () => {}

let readSensitiveValues = async (): Promise<readonly string[]> => []

/** The entry has more to stop before the application may start again. */
export const setRelaunchHandler = (handler: () => void): void => {
  relaunch = handler
}

export const setUnresponsiveObserver = (observer: (episode: UnresponsiveEpisode) => void): void => {
  observe = observer
}

/** Names the secrets that exported logs must not hold, beyond those that the export finds by itself. */
export const setSensitiveValues = (read: () => Promise<readonly string[]>): void => {
  readSensitiveValues = read
}

/** What recovery dialogs call when the user wants to start again. */
export const relaunchApplication = (): void => relaunch()

export const reportUnresponsiveEpisode = (episode: UnresponsiveEpisode): void => observe(episode)

export const sensitiveValues = (): Promise<readonly string[]> => readSensitiveValues()
