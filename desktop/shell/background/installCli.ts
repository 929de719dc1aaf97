import { execFile } from "node:child_process"
import { existsSync } from "node:fs"
import { mkdir, readdir, rename, rm } from "node:fs/promises"
import { join } from "node:path"
import { promisify } from "node:util"
import type { Logger } from "../logs/runLog.ts"
import type { CliProgram } from "./runCli.ts"

/** What the engine needs of an installed application. */
const parts = ["engine", "node_modules", "package.json"]

const node = process.platform === "win32" ? "node.exe" : "node"

/** Thousands of files: a process of its own copies them in a second, and nobody waits for this one meanwhile. */
const copyParts = `
  const { cpSync } = require("node:fs")
  const { join } = require("node:path")
  const [, from, to, ...parts] = process.argv
  for (const part of parts) cpSync(join(from, part), join(to, part), { recursive: true })`

/** The program within a folder that holds all of it. */
export const programIn = (folder: string): CliProgram => [join(folder, node), join(folder, "engine", "cli", "main.js")]

/**
 * Copies the program to a place of its own, since the service outlives the version of the application that started it. A
 * copy gets its name when it is whole.
 */
export const installCli = async (
  source: string,
  copies: string,
  version: string,
  logger: Logger,
): Promise<CliProgram> => {
  const folder = join(copies, version.replaceAll(/[^\w.-]/g, "-"))
  if (existsSync(folder)) {
    logger.log("v2 CLI staged executable reused", { path: folder, version })
    return programIn(folder)
  }
  const unfinished = `${folder}.${process.pid}.tmp`
  await mkdir(unfinished, { recursive: true })
  try {
    await promisify(execFile)(process.execPath, ["--eval", copyParts, source, unfinished, ...parts, node])
    await rename(unfinished, folder)
  } catch (error) {
    await rm(unfinished, { recursive: true, force: true })
    throw error
  }
  logger.log("v2 CLI executable staged", { source, path: folder, version })
  return programIn(folder)
}

/** Removes every copy but the newest and the one that the service runs on, which can be an older one. */
export const removeOtherCopies = async (copies: string, newest: CliProgram, running: string): Promise<void> => {
  const needed = [newest[0], running]
  for (const name of await readdir(copies)) {
    const folder = join(copies, name)
    const isNeeded = needed.some((file) => file.startsWith(join(folder, "/")))
    if (!isNeeded) await rm(folder, { recursive: true, force: true })
  }
}
