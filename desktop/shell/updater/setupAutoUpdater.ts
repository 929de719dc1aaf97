import { application } from "../application.ts"
import { scopedLogger } from "../logs/runLog.ts"
import { getStore } from "../settings/getStore.ts"
import { relaunchApplication } from "../windows/recoveryHandlers.ts"
import {
  createUpdaterController,
  type UpdaterBackend,
  type UpdaterController,
  type UpdaterPersistence,
} from "./createUpdaterController.ts"
import { key, updateSource, type UpdateSource, versionFolder } from "./updaterSettings.ts"
import type { Archive, Release } from "./versions/Release.ts"
import { Versions } from "./versions/Versions.ts"

const system = `${process.platform}-${process.arch}`

/** Disabled unless the build knows a feed, and the user may write to the folder that the application lies in. */
export const setupAutoUpdater = (): UpdaterController => {
  const { version } = application()
  const versions = updateSource && Versions.around(versionFolder)
  const { log } = scopedLogger("updater")
  return createUpdaterController({
    currentVersion: version,
    backend: versions && backendOf(updateSource!, versions, version),
    persistence,
    log,
  })
}

/** Reads the feed, and keeps the versions in the folder that the application lies in. */
const backendOf = (source: UpdateSource, versions: Versions, currentVersion: string): UpdaterBackend => {
  let found: { readonly release: Release; readonly archive: Archive } | undefined
  const requireFound = () => {
    if (!found) throw new Error("No update was found")
    return found
  }
  return {
    async checkForUpdates() {
      const { fetchRelease } = await import("./versions/Release.ts")
      // The start of this version has shown that it needs none before it.
      await versions.removeOlderThan(currentVersion)
      const release = await fetchRelease(source)
      const archive = release.archives[system]
      found = archive && { release, archive }
      return found && { isUpdateAvailable: true, updateInfo: { version: release.version } }
    },
    async downloadUpdate() {
      const { release, archive } = requireFound()
      // An earlier start may have loaded it.
      if (versions.has(release.version)) return
      await versions.add(release.version, new URL(archive.url, source.feed).href, archive)
    },
    quitAndInstall() {
      versions.select(requireFound().release.version)
      relaunchApplication()
    },
  }
}

const store = () => getStore("tessaret.updater")

const persistence: UpdaterPersistence = {
  get() {
    const record = store().get(key) as { readonly version?: unknown } | null | undefined
    return typeof record?.version === "string" ? { version: record.version } : undefined
  },
  set: (record) => store().set(key, record),
  clear: () => store().delete(key),
}
