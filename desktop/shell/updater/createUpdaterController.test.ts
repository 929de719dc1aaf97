/*
 * Drives the controller with a fake backend and a record held in memory, and compares the states
 * it reports, what it remembers and when it refuses to install. `open` wires these together and
 * collects each status from the moment it subscribes.
 */
import { expect, it, vi } from "vitest"
import { createUpdaterController, type UpdaterBackend, type UpdaterState } from "./createUpdaterController.ts"

const open = (version: string | undefined, changes: Partial<UpdaterBackend> = {}) => {
  const backend = {
    checkForUpdates: vi.fn(async () => version && { isUpdateAvailable: true, updateInfo: { version } }),
    downloadUpdate: vi.fn(async () => {}),
    quitAndInstall: vi.fn(),
    ...changes,
  } as UpdaterBackend
  // Equal to `currentVersion`, as after the first start of a downloaded version, so that a test
  // can see the record replaced or cleared.
  let record: { readonly version: string } | undefined = { version: "0.9.0" }
  const persistence = {
    get: () => record,
    set: (next: typeof record) => (record = next),
    clear: () => (record = undefined),
  }
  const updater = createUpdaterController({ currentVersion: "0.9.0", backend, persistence, log: () => {} })
  const states: string[] = []
  updater.subscribe(({ status }) => states.push(status))
  return { updater, backend, states, persistence }
}

it("all who ask share one check, and a downloaded version is neither looked for nor loaded again", async () => {
  const { updater, backend, states, persistence } = open("0.10.0")
  const ready: UpdaterState = { status: "ready", version: "0.10.0" }
  expect(await Promise.all([updater.start(), updater.check(), updater.check()])).toEqual([ready, ready, ready])
  expect(await updater.check()).toEqual(ready)
  expect(backend.checkForUpdates).toHaveBeenCalledOnce()
  // "idle" is there because `subscribe` calls the listener at once. The last `check` adds nothing,
  // since "ready" returns early.
  expect(states).toEqual(["idle", "checking", "downloading", "ready"])
  expect(persistence.get()).toEqual({ version: "0.10.0" })
})

// No version, the same one and an older one: 0.8.11 loses to 0.9.0 because 8 is less than 9,
// whatever follows.
it.each([undefined, "0.9.0", "0.8.11"])("a feed with %s has nothing to install", async (version) => {
  const { updater, backend, persistence } = open(version)
  expect(await updater.check()).toEqual({ status: "up-to-date" })
  expect(backend.downloadUpdate).not.toHaveBeenCalled()
  expect(persistence.get()).toBeUndefined()
  await expect(updater.install()).rejects.toThrow("Update is not ready to install")
})

it("after a failure the next check begins anew, and one that can't install stays ready", async () => {
  // Only the first call rejects. Later ones return undefined, which counts as a finished download.
  const downloadUpdate = vi.fn().mockRejectedValueOnce(new Error("offline"))
  const quitAndInstall = () => {
    throw new Error("disk full")
  }
  const { updater, states } = open("1.0.0", { downloadUpdate, quitAndInstall })
  expect(await updater.check()).toEqual({ status: "error", message: "offline" })
  expect(await updater.check()).toMatchObject({ status: "ready" })
  await expect(updater.install()).rejects.toThrow("disk full")
  // `install` goes back to "ready" in its `finally`, before the caller gets the error, so it can
  // be tried again.
  expect(states.slice(-2)).toEqual(["installing", "ready"])
})
