import { resolve } from "node:path"
import { Effect } from "effect"
import * as ChildProcess from "effect/process/ChildProcess"
import type { ChildProcessSpawner } from "effect/process/ChildProcessSpawner"
import type { Context } from "effect"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import * as Shell from "../../project/shell/Shell.ts"

type Spawner = Context.Service.Shape<typeof ChildProcessSpawner>

/** Shells from Unix have a file system of their own on Windows. Only they know where `/tmp` lies. */
const cygpath = Effect.fn("ShellTool.cygpath")(function* (spawner: Spawner, shell: string, path: string) {
  const command = ChildProcess.make(shell, ["-lc", 'cygpath -w -- "$1"', "_", path], { stdin: "ignore" })
  const [first = ""] = yield* Effect.orElseSucceed(spawner.lines(command), () => [])
  return first.trim() ? FSUtil.normalizePath(first.trim()) : undefined
})

/** An absolute path, from one that is written as the shell reads it. */
export const resolvePath = Effect.fn("ShellTool.resolvePath")(function* (
  spawner: Spawner,
  path: string,
  base: string,
  shell: string,
) {
  if (process.platform !== "win32") return resolve(base, path)
  const written = FSUtil.windowsPath(path)
  const isOfShell = Shell.posix(shell) && path.startsWith("/") && written === path
  const found = isOfShell ? yield* cygpath(spawner, shell, path) : undefined
  return found ?? FSUtil.normalizePath(resolve(base, written))
})
