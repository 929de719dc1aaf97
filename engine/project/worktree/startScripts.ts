/** The commands that make a new or cleaned working tree ready for work: the project's own, then that of its maker. */
import { Effect } from "effect"
import * as ChildProcess from "effect/process/ChildProcess"
import { sharedEnvironment } from "../../foundation/environment/sharedEnvironment.ts"
import type * as AppProcess from "../../foundation/process/AppProcess.ts"
import type { ProjectID } from "../../foundation/identifier/ProjectID.ts"
import type * as Project from "../Project.ts"

const [shell, option] = process.platform === "win32" ? ["cmd", "/c"] : ["bash", "-lc"]

/** More than a log needs. */
const maxOutputBytes = 64 * 1024

export const makeStartScripts = (processes: AppProcess.Interface, projects: Project.Interface) => {
  const run = Effect.fnUntraced(function* (kind: "project" | "worktree", directory: string, command: string) {
    if (!command) return true
    const program = ChildProcess.make(shell, [option, command], {
      cwd: directory,
      env: sharedEnvironment(),
      stdin: "ignore",
      forceKillAfter: "3 seconds",
    })
    const limits = { maxOutputBytes, maxErrorBytes: maxOutputBytes }
    const { exitCode, message } = yield* processes.run(program, limits).pipe(
      Effect.map((result) => ({ exitCode: result.exitCode, message: result.stderr.toString("utf8") })),
      Effect.catch((error) => Effect.succeed({ exitCode: 1, message: error.message })),
    )
    if (exitCode !== 0) yield* Effect.logError("worktree start command failed", { kind, directory, message })
    return exitCode === 0
  })

  /** The second command counts on what the first has done. */
  return Effect.fnUntraced(function* (directory: string, projectID: ProjectID, extra = "") {
    const { commands } = (yield* projects.get(projectID)) ?? {}
    if (yield* run("project", directory, commands?.start?.trim() ?? "")) {
      yield* run("worktree", directory, extra.trim())
    }
  })
}
