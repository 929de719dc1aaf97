import { execFile } from "node:child_process"

export interface ProgramResult {
  /** Undefined when it could not be started or was killed. */
  readonly code: number | undefined
  readonly output: string
}

export interface ProgramOptions {
  /** Added to the environment of this process. */
  readonly env?: Readonly<Record<string, string>> | undefined
  /** Ends the program. */
  readonly signal?: AbortSignal | undefined
}

/** Runs a program of the system to its end, without a shell. */
export const runProgram = (
  [program, ...values]: readonly [string, ...string[]],
  { env, signal }: ProgramOptions = {},
): Promise<ProgramResult> =>
  new Promise((resolve) => {
    const options = { env: { ...process.env, ...env }, signal, windowsHide: true, maxBuffer: 2 ** 24 }
    execFile(program, values, options, (error, output) => {
      const code = error ? (typeof error.code === "number" ? error.code : undefined) : 0
      resolve({ code, output })
    })
  })
