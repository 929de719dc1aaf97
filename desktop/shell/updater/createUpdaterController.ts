import type { Unsubscribe } from "../../host/Host.ts"
import { isNewer } from "./versions/isNewer.ts"

export type UpdaterState =
  | { readonly status: "disabled" | "idle" | "checking" | "up-to-date" }
  | { readonly status: "downloading" | "ready" | "installing"; readonly version: string }
  | { readonly status: "error"; readonly message: string }

export interface AvailableUpdate {
  readonly isUpdateAvailable: boolean
  readonly updateInfo: { readonly version: string }
}

/** Finds, loads and installs versions of the application. */
export interface UpdaterBackend {
  readonly checkForUpdates: () => Promise<AvailableUpdate | undefined>
  /** Loads the version that the last check has found. */
  readonly downloadUpdate: () => Promise<void>
  /** Starts it in place of this one, which ends in order. What fails changes nothing. */
  readonly quitAndInstall: () => void
}

/** Remembers from start to start which version was downloaded. */
export interface UpdaterPersistence {
  readonly get: () => { readonly version: string } | undefined
  readonly set: (record: { readonly version: string }) => void
  readonly clear: () => void
}

export interface UpdaterInput {
  readonly currentVersion: string
  /** Without one the updater stays disabled. */
  readonly backend: UpdaterBackend | undefined
  readonly persistence: UpdaterPersistence
  readonly log: (message: string, data: object) => void
}

export interface UpdaterController {
  readonly getState: () => UpdaterState
  /** The listener hears the present state at once. */
  readonly subscribe: (listener: (state: UpdaterState) => void) => Unsubscribe
  readonly start: () => Promise<UpdaterState>
  /** All who ask at the same time share one check. It downloads what it finds. */
  readonly check: () => Promise<UpdaterState>
  readonly install: () => Promise<void>
}

export const createUpdaterController = (input: UpdaterInput): UpdaterController => {
  const { currentVersion, backend, persistence, log } = input
  const listeners = new Set<(state: UpdaterState) => void>()
  let state: UpdaterState = { status: backend ? "idle" : "disabled" }
  let running: Promise<UpdaterState> | undefined

  const transition = (next: UpdaterState) => {
    log("updater state changed", { from: state.status, to: next.status })
    state = next
    for (const listener of listeners) listener(next)
    return next
  }

  const findUpdate = async ({ checkForUpdates }: UpdaterBackend) => {
    const found = await checkForUpdates()
    const version = found?.isUpdateAvailable ? found.updateInfo.version : undefined
    // An older version could not open what this one has stored.
    return version && isNewer(version, currentVersion) ? version : undefined
  }

  const run = async (backend: UpdaterBackend): Promise<UpdaterState> => {
    try {
      transition({ status: "checking" })
      const version = await findUpdate(backend)
      if (version === undefined) {
        persistence.clear()
        return transition({ status: "up-to-date" })
      }
      transition({ status: "downloading", version })
      await backend.downloadUpdate()
      persistence.set({ version })
      return transition({ status: "ready", version })
    } catch (error) {
      return transition({ status: "error", message: error instanceof Error ? error.message : String(error) })
    } finally {
      running = undefined
    }
  }

  const check = async () => {
    if (!backend || state.status === "ready" || state.status === "installing") return state
    running ??= run(backend)
    return running
  }

  return {
    getState: () => state,
    subscribe(listener) {
      // The same function may subscribe twice.
      const own = (next: UpdaterState) => listener(next)
      listeners.add(own)
      own(state)
      return () => void listeners.delete(own)
    },
    check,
    async start() {
      if (backend && persistence.get()?.version === currentVersion) persistence.clear()
      return check()
    },
    async install() {
      if (!backend || state.status !== "ready") throw new Error("Update is not ready to install")
      const { version } = state
      transition({ status: "installing", version })
      try {
        backend.quitAndInstall()
      } finally {
        transition({ status: "ready", version })
      }
    },
  }
}
