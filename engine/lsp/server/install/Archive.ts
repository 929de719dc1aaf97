/** Unpacks what was downloaded. */
import { randomUUID } from "node:crypto"
import { mkdir, readdir, rm } from "node:fs/promises"
import { join, resolve } from "node:path"
import { sharedEnvironment } from "../../../foundation/environment/sharedEnvironment.ts"
import * as FSUtil from "../../../foundation/filesystem/FSUtil.ts"
import { makeRuntime } from "../../../foundation/makeRuntime.ts"
import * as Process from "../../../foundation/process/Process.ts"
import * as LayerNode from "../../../foundation/service/LayerNode.ts"

/** Waits for whoever looks through new files. */
const files = makeRuntime(FSUtil.Service, LayerNode.compile(FSUtil.node))

/** PowerShell ends a text also at the quotation marks that typesetters use. */
const quote = (text: string) => `'${text.replace(/['\u2018-\u201b]/g, "$&$&")}'`

export const expandCommand = (zipPath: string, destDir: string): string =>
  [
    "$global:ProgressPreference = 'SilentlyContinue'",
    `Expand-Archive -LiteralPath ${quote(resolve(zipPath))} -DestinationPath ${quote(resolve(destDir))} -Force`,
  ].join("; ")

export const extractZip = async (zipPath: string, destDir: string): Promise<void> => {
  const command =
    process.platform === "win32"
      ? ["powershell", "-NoProfile", "-NonInteractive", "-Command", expandCommand(zipPath, destDir)]
      : ["unzip", "-o", "-q", zipPath, "-d", destDir]
  await Process.run(command, { env: sharedEnvironment() })
}

export interface Options {
  /** Leaves out the archive's outermost folder. */
  readonly strip?: boolean
}

const extract = async (archive: string, folder: string, { strip }: Options) => {
  if (archive.endsWith(".zip")) return extractZip(archive, folder)
  const flags = archive.endsWith(".xz") ? "-xf" : "-xzf"
  const command = ["tar", flags, archive, "-C", folder, ...(strip ? ["--strip-components=1"] : [])]
  await Process.run(command, { env: sharedEnvironment() })
}

/**
 * Puts everything in its place only when all of it is unpacked: half a program would be taken for the whole one from then
 * on. The archive goes with that.
 */
export const unpack = async (archive: string, destination: string, options: Options = {}): Promise<void> => {
  const aside = join(destination, `.${randomUUID()}`)
  await mkdir(aside, { recursive: true })
  try {
    await extract(archive, aside, options)
    for (const name of await readdir(aside)) {
      await rm(join(destination, name), { recursive: true, force: true })
      await files.runPromise((fs) => fs.rename(join(aside, name), join(destination, name)))
    }
    await rm(archive, { force: true })
  } finally {
    await rm(aside, { recursive: true, force: true })
  }
}
