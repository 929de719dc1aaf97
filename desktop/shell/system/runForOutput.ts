import { execFile } from "node:child_process"

/** What a program prints, run without a shell or a window. Undefined if it fails. */
export const runForOutput = (program: string, args: readonly string[]): Promise<string | undefined> =>
  new Promise((resolve) => {
    execFile(program, args, { windowsHide: true }, (error, output) => resolve(error ? undefined : output))
  })
