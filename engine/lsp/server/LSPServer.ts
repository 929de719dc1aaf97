/** A language server as the engine knows it: which files it is for, where their project begins, and how it is started. */
import type { InstanceContext } from "../../foundation/instance/InstanceRef.ts"
import type { Means } from "../Means.ts"
import type { ServerProcess } from "./launch.ts"

export interface LSPServerHandle {
  /** Whoever takes the handle stops it. */
  readonly process: ServerProcess
  /** Without it the server isn't told of any settings, not even of empty ones. */
  readonly initialization?: Readonly<Record<string, unknown>> | undefined
}

/** The root of a file's project; nothing if the server isn't for this file. */
export type FindRoot = (file: string, instance: InstanceContext) => Promise<string | undefined>

export interface LSPServerDefinition {
  readonly id: string
  /** Endings such as ".ts", and whole names such as "Dockerfile". None at all means every file. */
  readonly extensions: ReadonlyArray<string>
  readonly root: FindRoot
  /** Installs the server first if it may. Nothing when there is none to be had. */
  readonly spawn: (root: string, instance: InstanceContext, means: Means) => Promise<LSPServerHandle | undefined>
}
