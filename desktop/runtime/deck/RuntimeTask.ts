import type { DazUrezidProjectRef } from "@vantelo/contracts/runtimeStatus"
import { PythonRunner } from "../skillPack/PythonRunner.ts"

/** What every task of the skill pack on a project's pages needs. */
export interface RuntimeTask {
  /** With its path free of links. */
  readonly project: DazUrezidProjectRef
  readonly runtime: { readonly skillRoot: string }
  readonly pythonExecutable: string
  readonly signal?: AbortSignal | undefined
}

export const runnerFor = ({ runtime: { skillRoot }, pythonExecutable }: RuntimeTask) =>
  new PythonRunner({ skillRoot, pythonExecutable })
