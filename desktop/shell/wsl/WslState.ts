/*
 * Describes, as plain read-only data, what pages show of WSL: the probed runtime, the
 * distributions, the servers and the running job. Servers and jobs are unions told apart by
 * "kind", so a check of it reveals which other fields exist. The state starts from one constant in
 * which nothing has been probed.
 */
import type { InstalledDistro, OnlineDistro } from "./distributions.ts"
import type { TessaretCheck, WslDistroProbe, WslRuntimeProbe } from "./probes.ts"
import type { WslServer } from "./wslServers.ts"

/**
 * Address and credentials exist only while "ready", so code must check the kind before connecting.
 */
export type WslServerRuntime =
  | { readonly kind: "stopped" | "starting" }
  | { readonly kind: "ready"; readonly url: string; readonly username: string; readonly password: string }
  | { readonly kind: "failed"; readonly message: string }

export interface WslServerEntry {
  readonly config: WslServer
  readonly runtime: WslServerRuntime
}

/**
 * The start time is added to each variant, and checking "kind" still narrows the type.
 */
export type WslJob = { readonly startedAt: number } & WslJobKind

export type WslJobKind =
  | { readonly kind: "runtime" | "distros" | "install-wsl" }
  | { readonly kind: "install-distro" | "install-tessaret"; readonly distro: string }
  | { readonly kind: "probe-addable"; readonly distros: readonly string[] }

/** Everything that a page shows of WSL. */
export interface WslState {
  /**
   * Null until a probe has given a result.
   */
  readonly runtime: WslRuntimeProbe | null
  readonly installed: readonly InstalledDistro[]
  readonly online: readonly OnlineDistro[]
  /**
   * A name that is absent has not been probed, although the type doesn't show that the lookup may
   * give undefined.
   */
  readonly distroProbes: Readonly<Record<string, WslDistroProbe>>
  readonly tessaretChecks: Readonly<Record<string, TessaretCheck>>
  /** WSL is installed, and works once the computer has started again. */
  readonly pendingRestart: boolean
  readonly servers: readonly WslServerEntry[]
  /**
   * There is room for one job at a time; null means that none is running.
   */
  readonly job: WslJob | null
}

export const initialState: WslState = {
  runtime: null,
  installed: [],
  online: [],
  distroProbes: {},
  tessaretChecks: {},
  pendingRestart: false,
  servers: [],
  job: null,
}
