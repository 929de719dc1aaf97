import { Effect } from "effect"
import { which } from "../file/which.ts"
import type * as AppProcess from "../foundation/process/AppProcess.ts"
import { runGit } from "../git/runGit.ts"

const notStarted = { exitCode: 1, stdout: Buffer.alloc(0), stderr: Buffer.alloc(0) }

/** A directory that can't become a repository is a defect with git's own words. */
export const initRepository = Effect.fnUntraced(function* (processes: AppProcess.Interface, directory: string) {
  if (which("git") === undefined) return yield* Effect.die(new Error("Git is not installed"))
  const init = runGit(processes, ["init", "--quiet"], { cwd: directory })
  const { exitCode, stdout, stderr } = yield* Effect.orElseSucceed(init, () => notStarted)
  if (exitCode === 0) return
  const [said = "Failed to initialize git repository"] = [stderr, stdout]
    .map((output) => output.toString("utf8").trim())
    .filter((text) => text !== "")
  return yield* Effect.die(new Error(said))
})
