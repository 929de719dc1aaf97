/** Starts the process in which a script runs. The only place that knows where its program lies. */
import { type ChildProcess, spawn } from "node:child_process"
import { createRequire } from "node:module"
import { constants, setPriority } from "node:os"
import { dirname, join } from "node:path"
import { fileURLToPath } from "node:url"
import { MEMORY, STACK } from "./limits.ts"

const program = fileURLToPath(new URL("./script/main.ts", import.meta.url))

const packages = ["acorn", "@cfworker/json-schema"]

/** The program and what it loads: all that such a process can read. */
const readableFolders = (): ReadonlyArray<string> => {
  const { resolve } = createRequire(import.meta.url)
  return [dirname(dirname(program)), ...packages.map((name) => dirname(resolve(`${name}/package.json`)))]
}

/** For dates, the order of texts, and Node on Windows. Nothing else of the engine's environment is a script's business. */
const variables = ["TZ", "LANG", "LC_ALL", "SystemRoot"]

const environment = () =>
  Object.fromEntries(variables.flatMap((name) => (process.env[name] ? [[name, process.env[name]]] : [])))

/** Others at work on the machine come first. */
const giveWay = ({ pid }: ChildProcess) => {
  try {
    if (pid !== undefined) setPriority(pid, constants.priority.PRIORITY_BELOW_NORMAL)
  } catch {
    // The system doesn't let everybody, or the process is gone.
  }
}

export const startScriptProcess = (): ChildProcess => {
  const child = spawn(
    process.execPath,
    [
      "--permission",
      "--allow-worker",
      ...readableFolders().map((folder) => `--allow-fs-read=${join(folder, "*")}`),
      "--disable-warning=ExperimentalWarning",
      `--max-old-space-size=${MEMORY}`,
      `--stack-size=${STACK}`,
      // Compiled functions need half the stack. On a busy machine they would come late, and a script could go less deep.
      "--no-concurrent-recompilation",
      program,
    ],
    // The last one shows the process that the engine lives.
    { env: environment(), stdio: ["pipe", "pipe", "ignore", "pipe"], windowsHide: true },
  )
  giveWay(child)
  return child
}
