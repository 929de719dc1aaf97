import { stat } from "node:fs/promises"
import { resolve } from "node:path"
import { isInside, requireAbsolute } from "../../files/paths.ts"
import type { EndedProcess } from "./EndedProcess.ts"
import { requireIntegerFrom } from "./requireIntegerFrom.ts"
import { runPythonScript } from "./runPythonScript.ts"

const DEFAULT_TIMEOUT_MS = 180_000
const DEFAULT_OUTPUT_LIMIT_BYTES = 8 * 2 ** 20

export interface FixedPythonProcessOptions {
  readonly pythonExecutable: string
  readonly skillRoot: string
  readonly outputLimitBytes?: number | undefined
}

export interface RunOptions {
  readonly timeoutMs?: number | undefined
  readonly signal?: AbortSignal | undefined
}

export interface FixedProcessResult extends EndedProcess {
  /** The name by which messages call what ran. */
  readonly command: string
}

/** Runs scripts of one skill pack. Their exit codes are for the caller to judge. */
export class FixedPythonProcess {
  readonly pythonExecutable: string
  readonly skillRoot: string
  readonly outputLimitBytes: number

  constructor({ pythonExecutable, skillRoot, outputLimitBytes }: FixedPythonProcessOptions) {
    this.pythonExecutable = requireAbsolute("Python executable path", pythonExecutable)
    this.skillRoot = requireAbsolute("DAZ Urezid skill root", skillRoot)
    this.outputLimitBytes = requireIntegerFrom(1, "outputLimitBytes", outputLimitBytes ?? DEFAULT_OUTPUT_LIMIT_BYTES)
  }

  async run(
    command: string,
    relativeScript: string,
    args: readonly string[],
    { timeoutMs = DEFAULT_TIMEOUT_MS, signal }: RunOptions = {},
  ): Promise<FixedProcessResult> {
    const bounds = {
      timeoutMs: requireIntegerFrom(1, "timeoutMs", timeoutMs),
      outputLimitBytes: this.outputLimitBytes,
      signal,
    }
    const script = this.resolveScript(relativeScript, command)
    if (!(await stat(script)).isFile()) throw new Error(`DAZ Urezid command is not a file: ${command}`)
    const ended = await runPythonScript(
      { executable: this.pythonExecutable, script, args, cwd: this.skillRoot },
      bounds,
      (action, cause) => new Error(`Failed to ${action} fixed Python command ${command}`, { cause }),
    )
    return { command, ...ended, stdout: withLineFeeds(ended.stdout), stderr: withLineFeeds(ended.stderr) }
  }

  resolveScript(relativeScript: string, command: string): string {
    const script = resolve(this.skillRoot, relativeScript)
    if (!isInside(this.skillRoot, script)) throw new Error(`DAZ Urezid command escapes the skill root: ${command}`)
    return script
  }
}

const withLineFeeds = (text: string) => text.replaceAll("\r\n", "\n")
