/*
 * Holds one immutable state and publishes a new one to its subscribers at each change. Two kinds
 * of work feed it: jobs, which run one at a time through `runJob`, and starts of servers, which
 * run beside them and beside each other. A start is valid only while its symbol is the one in
 * `attempts`; once ready, its sidecar moves to `running`. Lists of servers are written before the
 * state changes, so a failed write leaves the state as it was. `stopAll` aborts the shared signal
 * and stops what runs.
 */
import type { Logger } from "../logs/runLog.ts"
import { nativeT } from "../texts/nativeT.ts"
import { summaryOf } from "./commandTexts.ts"
import { listInstalledWslDistros, listOnlineWslDistros } from "./distributions.ts"
import { installWslDistro, installWslRuntimeElevated, installWslTessaret, openWslTerminal } from "./installs.ts"
import {
  distroProbeReady,
  probeWslDistro,
  probeWslRuntime,
  readWslCommandVersion,
  resolveWslTessaret,
  tessaretCheck,
} from "./probes.ts"
import type { CommandResult } from "./runCommand.ts"
import type { WslSidecar } from "./spawnWslSidecar.ts"
import { readPersistedServers, type WslServer, writePersistedServers, wslServerIdForDistro } from "./wslServers.ts"
import { initialState, type WslJobKind, type WslServerRuntime, type WslState } from "./WslState.ts"

/**
 * Each member replaces one default on its own, so a caller can swap the storage or a probe and
 * keep the rest.
 */
export interface WslServersOptions {
  readonly logger?: Pick<Logger, "log" | "error">
  readonly readServers?: () => readonly WslServer[]
  readonly writeServers?: (servers: readonly WslServer[]) => void
  readonly probeDistro?: typeof probeWslDistro
  readonly resolveTessaret?: typeof resolveWslTessaret
  readonly readCommandVersion?: typeof readWslCommandVersion
}

export interface WslEvent {
  readonly type: "state"
  readonly state: WslState
}

export type WslServersController = ReturnType<typeof createWslServersController>

/** Keeps the engines that run in WSL, and what pages show of them. `appVersion` is the version that they need. */
export const createWslServersController = (
  appVersion: string,
  spawnSidecar: (distro: string, signal: AbortSignal) => Promise<WslSidecar>,
  {
    logger,
    readServers = readPersistedServers,
    writeServers = writePersistedServers,
    probeDistro = probeWslDistro,
    resolveTessaret = resolveWslTessaret,
    readCommandVersion = readWslCommandVersion,
  }: WslServersOptions = {},
) => {
  // Replaced as a whole and not altered in place, so a state that was handed out earlier stays as
  // it was.
  let state = initialState
  const listeners = new Set<(event: WslEvent) => void>()
  // Holds only sidecars that are ready. One that is still starting is known by its entry in
  // `attempts` alone.
  const running = new Map<string, WslSidecar>()
  /** The newest start of each server. Only that one decides what becomes of it. */
  const attempts = new Map<string, symbol>()
  // The tail of the queue. It must not reject, or the jobs after it would be skipped.
  let lastJob: Promise<unknown> = Promise.resolve()
  const closing = new AbortController()

  const change = (changed: Partial<WslState>) => {
    state = { ...state, ...changed }
    // The copy fixes who hears of this change: a listener that is added during the round waits for
    // the next one.
    for (const listener of [...listeners]) listener({ type: "state", state })
  }

  const entryOf = (id: string) => state.servers.find(({ config }) => config.id === id)

  const setRuntime = (id: string, runtime: WslServerRuntime) =>
    change({ servers: state.servers.map((entry) => (entry.config.id === id ? { ...entry, runtime } : entry)) })

  /** Jobs wait for each other: a listing must not end an installation that takes minutes. */
  const runJob = (job: WslJobKind, work: (options: { readonly signal: AbortSignal }) => Promise<void>) => {
    // Work must not await another job: that one would wait for this one to end, and neither would
    // go on. `installTessaret` can await `startServer` because that isn't a job.
    const { signal } = closing
    const turn = async () => {
      // Checked when the turn comes, not when the job is queued. Jobs that still wait when
      // `stopAll` is called therefore reject without showing up in the state.
      signal.throwIfAborted()
      // The time counts from the start of the work, without the wait in the queue.
      change({ job: { ...job, startedAt: Date.now() } })
      try {
        await work({ signal })
      } finally {
        change({ job: null })
      }
    }
    const done = lastJob.then(turn)
    // The caller gets `done` with its failure, while the queue goes on from a copy that swallows
    // it.
    lastJob = done.catch(() => {})
    return done
  }

  const checkTessaret = async (distro: string, options?: { readonly signal: AbortSignal }) => {
    const path = await resolveTessaret(distro, options)
    // Without a path there is nothing to ask for a version, and `tessaretCheck` reports the engine
    // as missing.
    const version = path && (await readCommandVersion(path, distro, options))
    return tessaretCheck(distro, path, version, appVersion)
  }

  const checkInBackground = async ({ id, distro }: WslServer) => {
    try {
      const check = await checkTessaret(distro)
      // The server may have been removed during the check. Its result would then bring back what
      // `removeServer` has dropped.
      if (entryOf(id)) change({ tessaretChecks: { ...state.tessaretChecks, [distro]: check } })
    } catch (error) {
      logger?.error("wsl tessaret check failed", { id, distro, message: messageOf(error) })
    }
  }

  const stopRunning = (id: string) => {
    const sidecar = running.get(id)
    // Deleted before it is stopped, so that the exit listener finds another value in `running` and
    // doesn't report a wanted stop as a failure. The state is left to the caller.
    running.delete(id)
    sidecar?.listener.stop()
  }

  // Starts or restarts a server. An unknown id is ignored, and a failed start ends up in the
  // runtime of the server instead of rejecting. Everything up to the spawn happens synchronously,
  // so callers see "starting" at once.
  const startServer = async (id: string): Promise<void> => {
    const entry = entryOf(id)
    if (!entry) return
    const { distro } = entry.config
    // Two symbols differ even when they're made from the same id, which tells two starts of one
    // server apart.
    const attempt = Symbol(id)
    attempts.set(id, attempt)
    const isCurrent = () => attempts.get(id) === attempt && entryOf(id) !== undefined
    stopRunning(id)
    setRuntime(id, { kind: "starting" })
    logger?.log("wsl sidecar starting", { id, distro })
    try {
      const sidecar = await spawnSidecar(distro, closing.signal)
      if (!isCurrent()) {
        // This start was overtaken, removed or ended by `stopAll` while it waited. Its sidecar
        // isn't in `running`, so nothing else would stop it.
        sidecar.listener.stop()
        return
      }
      running.set(id, sidecar)
      const { url, username, password } = sidecar
      setRuntime(id, { kind: "ready", url, username, password })
      sidecar.listener.onExit((code, signal) => {
        // After a restart or a removal, the exit of the old sidecar must not mark the server as
        // failed.
        if (running.get(id) !== sidecar) return
        running.delete(id)
        // Both can be null, which `String` turns into text: code 1 without a signal reads "code 1,
        // signal null".
        const facts = { code: String(code), signal: String(signal) }
        setRuntime(id, { kind: "failed", message: nativeT("desktop.wsl.error.serverExited", facts) })
        logger?.error("wsl sidecar exited", { id, distro, code, signal })
      })
      void checkInBackground(entry.config)
      logger?.log("wsl sidecar ready", { id, distro, url })
    } catch (error) {
      // The failure of an outdated start says nothing about the newer one. After `stopAll` this
      // also keeps aborted starts from being shown as failed.
      if (!isCurrent()) return
      const message = messageOf(error)
      setRuntime(id, { kind: "failed", message })
      logger?.error("wsl sidecar failed to start", { id, distro, message })
    }
  }

  const listBoth = async (options: { readonly signal: AbortSignal }) => {
    // If either listing fails, the whole call rejects, and the lists in the state stay as they
    // were.
    const [installed, online] = await Promise.all([listInstalledWslDistros(options), listOnlineWslDistros(options)])
    return { installed, online }
  }

  return {
    getState: () => state,
    subscribe(listener: (event: WslEvent) => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    async initialize() {
      const servers = readServers().map((config) => ({
        config,
        runtime: entryOf(config.id)?.runtime ?? ({ kind: "stopped" } as const),
      }))
      // Must come before the loop, since `startServer` ignores ids that the state doesn't hold.
      // Servers that are known already keep their runtime until they're restarted below.
      change({ servers })
      for (const { config } of servers) {
        void checkInBackground(config)
        void startServer(config.id)
      }
    },
    probeRuntime: () =>
      runJob({ kind: "runtime" }, async (options) => {
        const runtime = await probeWslRuntime(options)
        // A pending restart is forgotten once the runtime answers. This probe can't set the flag,
        // only clear it.
        change({ runtime, pendingRestart: state.pendingRestart && !runtime.available })
      }),
    refreshDistros: () => runJob({ kind: "distros" }, async (options) => change(await listBoth(options))),
    installWsl: () =>
      runJob({ kind: "install-wsl" }, async (options) => {
        requireSuccess(await installWslRuntimeElevated(options), nativeT("desktop.wsl.error.installWsl"))
        const runtime = await probeWslRuntime(options)
        // The installation succeeded here, so a runtime that still doesn't answer is taken to need
        // a restart.
        change({ runtime, pendingRestart: !runtime.available })
      }),
    installDistro: (distro: string) =>
      runJob({ kind: "install-distro", distro }, async (options) => {
        requireSuccess(await installWslDistro(distro, options), nativeT("desktop.wsl.error.installDistro", { distro }))
        const [lists, probe] = await Promise.all([listBoth(options), probeDistro(distro, options)])
        change({ ...lists, distroProbes: { ...state.distroProbes, [distro]: probe } })
      }),
    async probeAddable(distros: readonly string[]) {
      // Returns before queueing, so an empty list causes no job and no change of state.
      if (distros.length === 0) return
      await runJob({ kind: "probe-addable", distros }, async (options) => {
        const names = [...new Set(distros)]
        // Only own keys count, since a distribution may be called like an inherited member. With
        // Ubuntu probed before, `["Ubuntu", "Ubuntu", "Debian"]` leaves just Debian.
        const unknown = names.filter((name) => !Object.hasOwn(state.distroProbes, name))
        const probes = await Promise.all(unknown.map((name) => probeDistro(name, options)))
        if (probes.length > 0)
          change({ distroProbes: { ...state.distroProbes, ...byName(probes, ({ name }) => name) } })
        // Reads the state again after the change above, so it sees old and new probes alike.
        // Distributions that lack bash or curl, or can't run anything, aren't checked.
        const unchecked = names.filter((name) => {
          const probe = state.distroProbes[name]
          return probe && distroProbeReady(probe) && !Object.hasOwn(state.tessaretChecks, name)
        })
        const checks = await Promise.all(unchecked.map((name) => checkTessaret(name, options)))
        if (checks.length > 0) {
          change({ tessaretChecks: { ...state.tessaretChecks, ...byName(checks, ({ distro }) => distro) } })
        }
      })
    },
    installTessaret: (distro: string) =>
      runJob({ kind: "install-tessaret", distro }, async (options) => {
        const result = await installWslTessaret(appVersion, distro, options)
        requireSuccess(result, nativeT("desktop.wsl.error.installTessaret"))
        const check = await checkTessaret(distro, options)
        // Recorded before the comparison can throw, so pages show what was found even when the job
        // fails.
        change({ tessaretChecks: { ...state.tessaretChecks, [distro]: check } })
        // Covers both a different version and null, where no version could be read.
        if (!check.matchesDesktop) {
          const installed = check.version ?? nativeT("desktop.wsl.error.noVersion")
          throw new Error(nativeT("desktop.wsl.error.updateVersion", { distro, installed, expected: appVersion }))
        }
        const server = state.servers.find(({ config }) => config.distro === distro)
        // The running sidecar began before the installation, so the server is restarted. If that
        // fails, its runtime tells so and the job still succeeds.
        if (server) await startServer(server.config.id)
      }),
    openTerminal: openWslTerminal,
    async addServer(distro: string): Promise<WslServer> {
      const config = { id: wslServerIdForDistro(distro), distro }
      if (entryOf(config.id)) throw new Error(nativeT("desktop.wsl.error.alreadyAdded", { distro }))
      // Written first: if this throws, no server is added and none is started.
      writeServers([...readServers(), config])
      change({ servers: [...state.servers, { config, runtime: { kind: "starting" } }] })
      // Not awaited. The caller gets the entry while the server is still starting.
      void startServer(config.id)
      return config
    },
    async removeServer(id: string) {
      const distro = entryOf(id)?.config.distro
      // The only step here that can be refused, so it precedes those that stop the server.
      writeServers(readServers().filter((server) => server.id !== id))
      // Makes a start that is still pending outdated, so it stops its own sidecar when that
      // arrives.
      attempts.delete(id)
      stopRunning(id)
      const servers = state.servers.filter(({ config }) => config.id !== id)
      // Dropped with the server, so that `probeAddable` examines the distribution afresh. With an
      // unknown id the name is undefined, and all entries stay.
      const { distroProbes, tessaretChecks } = state
      change({
        servers,
        distroProbes: without(distroProbes, distro),
        tessaretChecks: without(tessaretChecks, distro),
      })
    },
    startServer,
    /** For the end of the application. */
    stopAll() {
      closing.abort(new DOMException("Aborted", "AbortError"))
      // Cleared so that a spawn which resolves despite the abort has its sidecar stopped.
      attempts.clear()
      for (const id of [...running.keys()]) stopRunning(id)
    },
  }
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

const requireSuccess = (result: CommandResult, complaint: string) => {
  // A null code, from a program that a signal ended, counts as a failure too. The program's own
  // words take precedence over the general complaint.
  if (result.code !== 0) throw new Error(summaryOf(result) || complaint)
}

const byName = <Value>(values: readonly Value[], nameOf: (value: Value) => string) =>
  Object.fromEntries(values.map((value) => [nameOf(value), value]))

const without = <Value>(values: Readonly<Record<string, Value>>, name: string | undefined) =>
  Object.fromEntries(Object.entries(values).filter(([each]) => each !== name))
