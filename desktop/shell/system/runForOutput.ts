import { execFile } from "node:child_process"

const timeout = 20_000

/** What a program prints, run without a shell or a window. Undefined if it fails or takes too long. */
export const runForOutput = (program: string, args: readonly string[]): Promise<string | undefined> =>
  new Promise((resolve) => {
    execFile(program, args, { windowsHide: true, timeout }, (error, output) => resolve(error ? undefined : output))
  })
