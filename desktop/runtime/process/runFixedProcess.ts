import type { EndedProcess } from "./EndedProcess.ts"
import { type Bounds, type PythonScript, runPythonScript } from "./runPythonScript.ts"

export type FixedProcessInput = Omit<PythonScript, "env"> & Bounds

export type FixedScriptResult = Omit<EndedProcess, "signal">

/** Runs a script that reads documents of others: with an empty `PATH` it finds no other program by name. */
export const runFixedProcess = async (input: FixedProcessInput): Promise<FixedScriptResult> => {
  const { signal: _signal, ...result } = await runPythonScript({ ...input, env: { PATH: "" } }, input)
  return result
}
