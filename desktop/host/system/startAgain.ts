import { spawn } from "node:child_process"

/** What starts this application: the runtime with its options, and the script. */
export const ownProgram = (): readonly [string, ...string[]] => [
  process.execPath,
  ...process.execArgv,
  process.argv[1] ?? "",
]

/** Starts the application once more with the same arguments, as a process that outlives this one. */
export const startAgain = (): void => {
  const [program, ...values] = ownProgram()
  spawn(program, [...values, ...process.argv.slice(2)], { detached: true, stdio: "ignore" }).unref()
}
