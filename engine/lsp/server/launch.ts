/** Starts programs that aren't the engine's own: none of them is given its keys. */
import type { ChildProcess } from "node:child_process"
import { delimiter, dirname } from "node:path"
import type { Readable, Writable } from "node:stream"
import { sharedEnvironment } from "../../foundation/environment/sharedEnvironment.ts"
import * as Process from "../../foundation/process/Process.ts"

export type ServerProcess = Process.Child & {
  readonly stdin: Writable
  readonly stdout: Readable
  readonly stderr: Readable
}

export interface Options {
  readonly cwd?: string | undefined
  readonly env?: Readonly<Record<string, string>> | undefined
}

const isPiped = (child: ChildProcess): child is ServerProcess =>
  child.stdin !== null && child.stdout !== null && child.stderr !== null

/** Servers from the registry run on Node, which not everybody has: the engine's own is the last one to be found. */
const withNode = (env: Readonly<Record<string, string | undefined>>) => {
  const name = Object.keys(env).find((key) => key.toUpperCase() === "PATH") ?? "PATH"
  return { ...env, [name]: [env[name], dirname(process.execPath)].filter(Boolean).join(delimiter) }
}

export const environmentWith = (own: Options["env"]) => ({ ...withNode(sharedEnvironment()), ...own })

const outside = ({ cwd, env }: Options) => ({ cwd, env: environmentWith(env) })

export const spawn = (command: string, args: ReadonlyArray<string>, options: Options): ServerProcess => {
  const child = Process.spawn([command, ...args], {
    ...outside(options),
    stdin: "pipe",
    stdout: "pipe",
    stderr: "pipe",
  })
  if (!isPiped(child)) throw new Error("Process output not available")
  return child
}

/** Longer than that, no program needs to put its things away. */
const gracePeriod = 2000

/** Returns when the program has ended, by force if it doesn't do so by itself. */
export const end = async (child: ServerProcess): Promise<void> => {
  child.stdin.destroy()
  await Process.stop(child)
  const force = setTimeout(() => child.kill("SIGKILL"), gracePeriod)
  await child.exited.catch(() => {})
  clearTimeout(force)
}

/** What the program prints, and code 1 if it can't be started. */
export const output = (command: ReadonlyArray<string>, options: Options & { readonly abort?: AbortSignal } = {}) =>
  Process.text(command, { ...outside(options), abort: options.abort, nothrow: true })

/** Whether the program ended well. */
export const run = async (command: ReadonlyArray<string>, options?: Options): Promise<boolean> =>
  (await output(command, options)).code === 0
