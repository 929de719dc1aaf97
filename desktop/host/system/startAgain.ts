import { spawn } from "node:child_process"
import { openSync } from "node:fs"

/** Names the program that starts an installed application, in the newest version that is there. */
export const LAUNCHER = "VANTELO_LAUNCHER"

/** What starts this application: its launcher, or the runtime with its options, and the script. */
export const ownProgram = (): readonly [string, ...string[]] => {
  const launcher = process.env[LAUNCHER]
  return launcher ? [launcher] : [process.execPath, ...process.execArgv, process.argv[1] ?? ""]
}

const mark = "--started-again"

/** That of the start. The application changes its own, down to the path on which programs are found. */
const environment = { ...process.env }

/** Whether the application had been running until just now, and started itself again. */
export const wasStartedAgain = (): boolean => process.argv.includes(mark)

/**
 * Starts the application once more with the same arguments and environment, as a process that outlives this one. Nobody
 * sees its error output, so it goes into the file.
 */
export const startAgain = (errors?: string): void => {
  const [program, ...values] = ownProgram()
  const own = process.argv.slice(2).filter((value) => value !== mark)
  spawn(program, [...values, ...own, mark], {
    env: environment,
    detached: true,
    stdio: ["ignore", "ignore", opened(errors)],
  }).unref()
}

/** On a full disk the application still comes back. */
const opened = (file: string | undefined): number | "ignore" => {
  try {
    return file === undefined ? "ignore" : openSync(file, "a", 0o600)
  } catch {
    return "ignore"
  }
}
