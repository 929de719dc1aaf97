import { Predicate } from "effect"
import * as ChildProcess from "effect/process/ChildProcess"
import crossSpawn from "cross-spawn"

const environmentOf = ({ env, extendEnv }: ChildProcess.CommandOptions) =>
  (env && !extendEnv ? env : { ...process.env, ...env }) as NodeJS.ProcessEnv

/**
 * On Windows, programs such as `npm` are scripts, which only a shell starts. The result starts what a shell would find,
 * with its arguments quoted. Elsewhere the command stays as it is.
 */
export const findOnWindows = (command: ChildProcess.StandardCommand): ChildProcess.StandardCommand => {
  const { args, options } = command
  if (process.platform !== "win32" || options.shell || !args.every(Predicate.isString)) return command
  const found = crossSpawn._parse(command.command, args, { cwd: options.cwd, env: environmentOf(options) })
  const script = found.options.windowsVerbatimArguments ? found.args.at(-1)?.slice(1, -1) : undefined
  return script === undefined
    ? ChildProcess.make(found.command, found.args, options)
    : ChildProcess.make(script, [], { ...options, shell: found.command })
}
