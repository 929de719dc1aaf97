import { dirname, join } from "node:path"
import { Effect } from "effect"
import * as Config from "../config/Config.ts"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import { sharedEnvironment } from "../foundation/environment/sharedEnvironment.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as ChildProcessSpawner from "../foundation/process/ChildProcessSpawner.ts"
import * as Plugin from "../plugin/Plugin.ts"
import * as Shell from "../project/shell/Shell.ts"
import { outsideProject } from "./outsideProject.ts"
import { collect, type Scan } from "./shell/collect.ts"
import { resolvePath } from "./shell/resolvePath.ts"
import { runCommand } from "./shell/runCommand.ts"
import { ToolID } from "./shell/ShellID.ts"
import * as ShellPrompt from "./shell/ShellPrompt.ts"
import * as Tool from "./Tool.ts"
import * as Truncate from "./Truncate.ts"

const DEFAULT_TIMEOUT = 2 * 60 * 1000

const patternOf = (directory: string) => FSUtil.normalizePathPattern(join(directory, "*"))

/** Returns once all of it is allowed: first to leave the project, then the commands. */
const askFor = Effect.fn("ShellTool.ask")(function* (
  { ask }: Pick<Tool.Context, "ask">,
  { dirs, patterns, always }: Scan,
  command: string,
) {
  if (dirs.size > 0) {
    const globs = [...dirs].map(patternOf)
    const metadata = { command, directories: [...dirs], patterns: globs }
    // Whoever lets a command change what can't be told hasn't opened the whole disk.
    const remembered = [...dirs].filter((directory) => dirname(directory) !== directory).map(patternOf)
    yield* ask({ permission: "external_directory", patterns: globs, always: remembered, metadata })
  }
  if (patterns.size > 0) {
    yield* ask({ permission: ToolID, patterns: [...patterns], always: [...always], metadata: { command } })
  }
})

export const ShellTool = Tool.define(
  ToolID,
  Effect.gen(function* () {
    const config = yield* Config.Service
    const files = yield* FSUtil.Service
    const plugins = yield* Plugin.Service
    const spawner = yield* ChildProcessSpawner.Service
    const truncate = yield* Truncate.Service
    const { bashDefaultTimeoutMs: defaultTimeout = DEFAULT_TIMEOUT } = yield* RuntimeFlags.Service

    const permissionsOf = Effect.fnUntraced(function* (command: string, cwd: string, shell: string) {
      const instance = yield* InstanceState.context
      const ps = Shell.ps(shell)
      const resolve = (path: string) => resolvePath(spawner, path, cwd, shell)
      const scan = yield* collect(command, { cwd, shell, ps }, instance, { files, resolvePath: resolve })
      const place = outsideProject(cwd, instance)
      if (place !== undefined) scan.dirs.add(place)
      return scan
    }, Effect.scoped)

    const shellEnv = Effect.fn("ShellTool.shellEnv")(function* (
      cwd: string,
      { sessionID, callID }: Pick<Tool.Context, "sessionID" | "callID">,
    ) {
      const input = { cwd, sessionID, ...(callID !== undefined && { callID }) }
      const { env } = yield* plugins.trigger("shell.env", input, { env: {} })
      return { ...sharedEnvironment(), ...env }
    })

    return Effect.fnUntraced(function* () {
      const shell = Shell.acceptable((yield* config.get()).shell)
      yield* Effect.logInfo("shell tool using shell", { shell })
      return Tool.info({
        ...ShellPrompt.render(Shell.name(shell), process.platform, yield* truncate.limits(), defaultTimeout),
        execute: Effect.fnUntraced(function* ({ command, timeout = defaultTimeout, workdir }, context) {
          const directory = yield* InstanceState.directory
          const cwd = workdir === undefined ? directory : yield* resolvePath(spawner, workdir, directory, shell)
          yield* askFor(context, yield* permissionsOf(command, cwd, shell), command)
          const env = yield* shellEnv(cwd, context)
          return yield* runCommand({ spawner, files, truncate }, { shell, command, cwd, env, timeout }, context)
        }),
      })
    })
  }),
)
