/*
 * Drives the controller through its public methods and checks the state that it publishes. The
 * first test runs queued jobs against `standInWsl`. The other two start servers by way of
 * `heldSidecars`, whose promises stay pending until a test resolves them, so that each test picks
 * the order in which starts finish. `testApplication` is opened first in each test, since the
 * default readers and writers of servers are used there.
 */
import { expect, it, vi } from "vitest"
import { testApplication } from "../testing/testApplication.ts"
import { createWslServersController } from "./createWslServersController.ts"
import type { WslSidecar } from "./spawnWslSidecar.ts"
import { standInWsl } from "./testing/standInWsl.ts"
import { readPersistedServers } from "./wslServers.ts"

/** Sidecars that start when the test lets them. */
const heldSidecars = () => {
  const starts: { readonly resolve: () => void; readonly stop: () => void; readonly exit: (code: number) => void }[] =
    []
  const spawn = (distro: string) => {
    const { promise, resolve } = Promise.withResolvers<WslSidecar>()
    const stop = vi.fn<() => void>()
    // Does nothing until the controller registers its listener, which happens only after the
    // sidecar has been resolved. An `exit` before that goes unnoticed.
    let tell: (code: number | null, signal: string | null) => void = () => {}
    const listener = { stop, onExit: (listener: typeof tell) => void (tell = listener) }
    const sidecar = { listener, url: `http://${distro}:${starts.length}`, username: "tessaret", password: "secret" }
    starts.push({ resolve: () => resolve(sidecar), stop, exit: (code) => tell(code, null) })
    return promise
  }
  return { starts, spawn }
}

it.skipIf(process.platform === "win32")("jobs wait for each other, and each tells how it ended", async () => {
  using _application = testApplication()
  using _wsl = standInWsl()
  const controller = createWslServersController("0.1.0", heldSidecars().spawn)
  const jobs: unknown[] = []
  // Collects the job of each published state, so `undefined` stands for the moments between jobs.
  controller.subscribe(({ state }) => jobs.push(state.job?.kind))
  const install = controller.installTessaret("Ubuntu")
  // Queued while the installation is still under way. It must run although that job fails.
  const listing = controller.refreshDistros()
  await expect(install).rejects.toThrow("No installer of Tessaret")
  await listing
  // The repeated name must be probed once. "constructor" is a name that plain objects inherit, so
  // a lookup that isn't limited to own keys would take it for known and skip its probe.
  await controller.probeAddable(["Ubuntu", "Ubuntu", "Debian", "constructor"])
  await controller.installDistro("Fedora")
  // A set keeps the order of first appearance, which shows that "distros" began only after the
  // first job had been cleared.
  expect([...new Set(jobs)]).toEqual(["install-tessaret", undefined, "distros", "probe-addable", "install-distro"])
  const { installed, tessaretChecks, distroProbes, job } = controller.getState()
  expect(Object.keys(distroProbes)).toEqual(["Ubuntu", "Debian", "constructor", "Fedora"])
  expect(distroProbes).toMatchObject({ constructor: { canExecute: false }, Fedora: { canExecute: true } })
  expect([installed.length, job]).toEqual([2, null])
  expect(tessaretChecks).toMatchObject({ Ubuntu: { matchesDesktop: true }, Debian: { resolvedPath: null } })
})

it("a server that can't be removed goes on", async () => {
  using _application = testApplication()
  const { starts, spawn } = heldSidecars()
  // The first write, by `addServer`, succeeds. Later ones throw, so the removal fails at its first
  // step.
  const writeServers = vi.fn().mockReturnValueOnce(undefined).mockThrow(new Error("disk full"))
  const controller = createWslServersController("0.1.0", spawn, {
    writeServers,
    resolveTessaret: async () => undefined,
  })
  const { id } = await controller.addServer("Ubuntu")
  starts[0]?.resolve()
  await expect(controller.removeServer(id)).rejects.toThrow("disk full")
  // The start was pending during the failed removal. Becoming ready proves that it still counts as
  // the newest.
  await expect.poll(() => controller.getState().servers[0]?.runtime.kind).toBe("ready")
  expect(starts[0]?.stop).not.toHaveBeenCalled()
})

it("only the newest start of a server counts, and none that was removed", async () => {
  using _application = testApplication()
  const { starts, spawn } = heldSidecars()
  const controller = createWslServersController("0.1.0", spawn, { resolveTessaret: async () => undefined })
  const runtime = () => controller.getState().servers[0]?.runtime
  const { id } = await controller.addServer("Ubuntu")
  await expect(controller.addServer("Ubuntu")).rejects.toThrow("Ubuntu has been added already.")
  expect(readPersistedServers()).toEqual([{ id: "wsl:Ubuntu", distro: "Ubuntu" }])
  const second = controller.startServer(id)
  // The newer start finishes first. The older one comes late and must be stopped without replacing
  // it.
  starts[1]?.resolve()
  starts[0]?.resolve()
  await second
  await expect.poll(() => starts[0]?.stop).toHaveBeenCalled()
  expect(runtime()).toMatchObject({ kind: "ready", url: "http://Ubuntu:1" })
  // The listener runs synchronously, so the new state can be read on the next line.
  starts[1]?.exit(1)
  expect(runtime()).toEqual({ kind: "failed", message: "The server has ended (code 1, signal null)." })
  const third = controller.startServer(id)
  await controller.removeServer(id)
  // Resolved after the removal: the sidecar has to be stopped, and the server must not come back.
  starts[2]?.resolve()
  await third
  expect(starts[2]?.stop).toHaveBeenCalled()
  expect([controller.getState().servers, readPersistedServers()]).toEqual([[], []])
})
