import { Effect, Schema } from "effect"
import * as ConfigV2 from "../../config/next/ConfigV2.ts"
import { sharedEnvironment } from "../../foundation/environment/sharedEnvironment.ts"
import * as Location from "../../foundation/event/Location.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import * as AppProcess from "../../foundation/process/AppProcess.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { PositiveInt } from "../../foundation/wholeNumbers.ts"
import * as Shell from "../../project/shell/Shell.ts"
import { Refusal } from "../Refusal.ts"
import { collect } from "../shell/collect.ts"
import { resolvePath } from "../shell/resolvePath.ts"
import { captureCommand } from "./captureCommand.ts"
import { externalCommandDirectories } from "./externalCommandDirectories.ts"
import * as RunnerTool from "./RunnerTool.ts"
import * as ToolAccess from "./ToolAccess.ts"
import * as ToolRegistry from "./ToolRegistry.ts"

export const name = "bash"

/** Milliseconds, as all times here. */
export const DEFAULT_TIMEOUT_MS = 2 * 60 * 1000
export const MAX_TIMEOUT_MS = 10 * 60 * 1000
export const MAX_CAPTURE_BYTES = 1024 * 1024

const defaultShell = process.platform === "win32" ? (process.env["COMSPEC"] ?? "cmd.exe") : "/bin/sh"

export const Input = Schema.Struct({
  command: Schema.String.annotate({ description: "Shell command string to execute" }),
  workdir: Schema.optional(Schema.String).annotate({
    description: "Working directory. Defaults to the active Location; relative paths resolve from that Location.",
  }),
  timeout: Schema.optional(PositiveInt.check(Schema.isLessThanOrEqualTo(MAX_TIMEOUT_MS))).annotate({
    description: `Timeout in milliseconds. Defaults to ${DEFAULT_TIMEOUT_MS} and may not exceed ${MAX_TIMEOUT_MS}.`,
  }),
})

const ending = {
  /** Absent after a timeout. */
  exit: Schema.optionalKey(Schema.Finite),
  /** Whether it printed more than was kept. */
  truncated: Schema.Boolean,
  timeout: Schema.optionalKey(Schema.Boolean),
}

export const Output = Schema.Struct({
  ...ending,
  output: Schema.String,
  warnings: Schema.optionalKey(Schema.Array(Schema.String)),
})
type Output = typeof Output.Type

const StructuredOutput = Schema.Struct(ending)

const modelOutput = ({ warnings = [], timeout, exit }: Output): string =>
  [
    ...(warnings.length > 0 ? ["Warnings:", ...warnings.map((warning) => `- ${warning}`), ""] : []),
    timeout ? "Command timed out before completion." : `Command exited with code ${exit}.`,
  ].join("\n")

const warningOf = (directory: string) =>
  `Command argument references external directory ${directory.replaceAll("\\", "/").replace(/\/$/, "")}/*. Bash runs with host-user filesystem, process, and network authority; this scan is advisory only.`

const expired = (timeout: number) =>
  `Command exceeded timeout of ${timeout} ms. Retry with a larger timeout if the command is expected to take longer.`

const cut = "\n\n[output capture truncated at the in-memory safety limit]"

const make = Effect.gen(function* () {
  const access = yield* ToolAccess.Service
  const config = yield* ConfigV2.Service
  const files = yield* FSUtil.Service
  const programs = yield* AppProcess.Service
  const { directory, project } = yield* Location.Service
  const instance = { directory, worktree: project.directory, project: { id: project.id, worktree: project.directory } }

  /** Each command of a line: a rule for one says nothing of the others. */
  const commandsIn = Effect.fnUntraced(function* (line: string, cwd: string, shell: string) {
    const resolve = (path: string) => resolvePath(programs, path, cwd, shell)
    const surroundings = { cwd, shell, ps: Shell.ps(shell) }
    const { patterns } = yield* collect(line, surroundings, instance, { files, resolvePath: resolve })
    return [...patterns]
  }, Effect.scoped)

  const run = Effect.fnUntraced(function* (shell: string, command: string, cwd: string, timeout: number) {
    const input = { shell, command, cwd, timeout, env: sharedEnvironment() }
    const { output, truncated, exit, isExpired } = yield* captureCommand(programs, input, MAX_CAPTURE_BYTES)
    if (isExpired) return { output: expired(timeout), truncated: false, timeout: true }
    if (exit === null) return yield* new Refusal({ message: "The command ended without an exit code" })
    return { output: (output || "(no output)") + (truncated ? cut : ""), truncated, exit }
  })

  return RunnerTool.make({
    description: `Execute one shell command string with the host user's filesystem, process, and network authority. The active Location is the default working directory, and relative workdir values resolve from it. An external workdir requires external_directory approval. Warnings about paths in command arguments are best effort and advisory only. Timeouts are in milliseconds (default ${DEFAULT_TIMEOUT_MS}, maximum ${MAX_TIMEOUT_MS}). Uses the configured shell when set, otherwise /bin/sh on POSIX systems and COMSPEC or cmd.exe on Windows.`,
    input: Input,
    output: Output,
    structured: StructuredOutput,
    toStructuredOutput: (_, output) => {
      const { exit, truncated, timeout } = output as Output
      return { truncated, ...(exit !== undefined && { exit }), ...(timeout !== undefined && { timeout }) }
    },
    toModelOutput: (_, output: Output) => [
      { type: "text", text: output.output },
      { type: "text", text: modelOutput(output) },
    ],
    execute: Effect.fnUntraced(
      function* ({ command, workdir = ".", timeout = DEFAULT_TIMEOUT_MS }, context): Effect.fn.Return<Output, unknown> {
        const { canonical: cwd } = yield* access.locate(context, workdir)
        const configured = ConfigV2.latest(yield* config.entries(), "shell")
        const shell = configured ? Shell.acceptable(configured) : defaultShell
        const resources = yield* commandsIn(command, cwd, shell)
        yield* access.ask(context, { action: name, resources, save: resources, metadata: { command } })
        if (!(yield* files.isDir(cwd))) return yield* new Refusal({ message: `Not a directory: ${cwd}` })
        const warnings = (yield* externalCommandDirectories(files, command, cwd)).map(warningOf)
        return { ...(yield* run(shell, command, cwd, timeout)), ...(warnings.length > 0 && { warnings }) }
      },
      (work, { command }) => ToolAccess.orFail(work, `Unable to execute command: ${command}`),
    ),
  })
})

export const node = makeLocationNode({
  name: "tool/bash",
  layer: ToolRegistry.offering(name, make),
  deps: [ToolRegistry.node, ToolAccess.node, ConfigV2.node, FSUtil.node, AppProcess.node, Location.node],
})
