import { type CommandOptions, type CommandResult, runCommand } from "./runCommand.ts"

/**
 * Has `wsl` run a program in a distribution, or in the default one. A shell there reads the whole line first, and fills in
 * variables even between single quotes: a script among the arguments must not set any of its own.
 */
export const wslArgs = (args: readonly string[], distro?: string): readonly string[] => [
  ...(distro ? ["-d", distro] : []),
  "--",
  ...args,
]

export const runWsl = (args: readonly string[], options?: CommandOptions): Promise<CommandResult> =>
  runCommand("wsl", args, options)

export const runWslInDistro = (args: readonly string[], distro?: string, options?: CommandOptions) =>
  runWsl(wslArgs(args, distro), options)

/** Stands before what a script prints. */
const begin = "tessaret-output:"

/**
 * A login shell may greet its user first, as Ubuntu does once a day. The output is that of the script alone, or the complaint
 * of a `wsl` that couldn't run it.
 */
export const runWslSh = async (script: string, distro?: string, options?: CommandOptions): Promise<CommandResult> => {
  const result = await runWslInDistro(["sh", "-lc", `printf ${begin}; ${script}`], distro, options)
  return { ...result, stdout: result.stdout.split(begin).at(-1)! }
}
