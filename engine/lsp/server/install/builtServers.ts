/** Servers that exist only as source code: they are built here, from the branch that their makers work on. */
import { rename, rm } from "node:fs/promises"
import { join } from "node:path"
import { run } from "../launch.ts"
import * as Archive from "./Archive.ts"
import { download } from "./download.ts"
import { publisherUrl } from "./publishers.ts"

const unpackSource = async (repository: string, branch: string, bin: string): Promise<boolean> => {
  const archive = join(bin, `${repository.replace(/.*\//, "")}.zip`)
  const url = publisherUrl("TESSARET_GITHUB_URL", `${repository}/archive/refs/heads/${branch}.zip`)
  if (!(await download(url, archive))) return false
  await Archive.unpack(archive, bin)
  return true
}

/**
 * One after another, since a step needs what the one before has left. The first that fails ends
 * the row.
 */
const runAll = async (commands: ReadonlyArray<ReadonlyArray<string>>, cwd: string, env?: Record<string, string>) => {
  for (const command of commands) if (!(await run(command, { cwd, env }))) return false
  return true
}

/** The script that Node runs. */
export const eslintScript = (bin: string): string => join(bin, "vscode-eslint", "server", "out", "eslintServer.js")

export const buildEslint = async (bin: string): Promise<string | undefined> => {
  if (!(await unpackSource("microsoft/vscode-eslint", "main", bin))) return undefined
  const folder = join(bin, "vscode-eslint")
  // A build from an earlier time has to go first: a folder can't be renamed onto one that isn't
  // empty.
  await rm(folder, { recursive: true, force: true })
  await rename(join(bin, "vscode-eslint-main"), folder)
  const npm = process.platform === "win32" ? "npm.cmd" : "npm"
  const steps = [
    [npm, "install"],
    [npm, "run", "compile"],
  ]
  return (await runAll(steps, folder)) ? eslintScript(bin) : undefined
}

export const elixirScript = (bin: string): string =>
  join(bin, "elixir-ls-master", "release", process.platform === "win32" ? "language_server.bat" : "language_server.sh")

/**
 * Here the folder keeps the name that the archive gives it, because `elixirScript` looks in
 * "elixir-ls-master". The last step writes to "release" inside it, as the commands run there.
 */
export const buildElixir = async (bin: string): Promise<string | undefined> => {
  if (!(await unpackSource("elixir-lsp/elixir-ls", "master", bin))) return undefined
  const steps = [
    ["mix", "deps.get"],
    ["mix", "compile"],
    ["mix", "elixir_ls.release2", "-o", "release"],
  ]
  const env = { MIX_ENV: process.env["MIX_ENV"] ?? "prod" }
  return (await runAll(steps, join(bin, "elixir-ls-master"), env)) ? elixirScript(bin) : undefined
}
