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
  /** In milliseconds. */
  readonly timeout?: number
}

/** Runs a program of the system to its end, without a shell. */
export const runProgram = (
  [program, ...values]: readonly [string, ...string[]],
  { env, signal, timeout }: ProgramOptions = {},
): Promise<ProgramResult> =>
  new Promise((resolve) => {
    const options = { env: { ...process.env, ...env }, signal, timeout, windowsHide: true, maxBuffer: 2 ** 24 }
    execFile(program, values, options, (error, output) => {
      const code = error ? (typeof error.code === "number" ? error.code : undefined) : 0
      resolve({ code, output })
    })
  })

/** What a program prints. Undefined if it fails or takes too long. */
export const runForOutput = async (program: string, values: readonly string[]): Promise<string | undefined> => {
  const { code, output } = await runProgram([program, ...values], { timeout: 20_000 })
  return code === 0 ? output : undefined
}
