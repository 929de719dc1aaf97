import { createHash } from "node:crypto"
import { accessSync, constants, createWriteStream, existsSync, readdirSync, renameSync } from "node:fs"
import { mkdir, rm } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { pipeline } from "node:stream/promises"
import { flushFolder } from "../../../files/flushFolder.ts"
import { replaceFile } from "../../../files/replaceFile.ts"
import { runProgram } from "../../../process/runProgram.ts"
import { isNewer, isVersion } from "./isNewer.ts"
import { receive } from "./receive.ts"
import type { Archive } from "./Release.ts"

const UNFINISHED = ".unfinished"

/**
 * The folder that a user has installed the application in. Each version has its own folder in `versions/`, and the file
 * `current` names the one that the launcher starts. So the old version is whole until the new one is.
 */
export class Versions {
  readonly #folder: string

  private constructor(folder: string) {
    this.#folder = folder
  }

  /** Undefined if the version lies in no such folder, or the system's packages have brought it: these update it too. */
  static around(versionFolder: string): Versions | undefined {
    const versions = dirname(versionFolder)
    const folder = dirname(versions)
    if (basename(versions) !== "versions" || !existsSync(join(folder, "current"))) return undefined
    return [versions, folder].every(isWritable) ? new Versions(folder) : undefined
  }

  has(version: string): boolean {
    return existsSync(this.#place(version))
  }

  /** Loads a version that isn't there yet. It gets its name when it is whole, and on the disk. */
  async add(version: string, url: string, archive: Archive): Promise<void> {
    const unfinished = this.#place(UNFINISHED)
    const content = join(unfinished, version)
    await remove(unfinished)
    await mkdir(content, { recursive: true })
    try {
      const file = join(unfinished, "archive.tar.gz")
      await download(url, archive, file)
      await unpack(file, content)
      renameSync(content, this.#place(version))
      flushFolder(this.#place(""))
    } finally {
      await remove(unfinished)
    }
  }

  /** Has the launcher start this one from now on. */
  select(version: string): void {
    replaceFile(join(this.#folder, "current"), `${version}\n`)
    flushFolder(this.#folder)
  }

  /** Removes the older versions, to which nobody returns, and what a killed process has begun to load. */
  async removeOlderThan(version: string): Promise<void> {
    const older = readdirSync(this.#place("")).filter((name) => isVersion(name) && isNewer(version, name))
    for (const name of [UNFINISHED, ...older]) await remove(this.#place(name))
  }

  #place(version: string): string {
    return join(this.#folder, "versions", version)
  }
}

/** A version has thousands of files. */
const remove = (folder: string) => rm(folder, { recursive: true, force: true })

const isWritable = (folder: string) => {
  try {
    accessSync(folder, constants.W_OK)
    return true
  } catch {
    return false
  }
}

const download = async (url: string, { size, sha256 }: Archive, file: string) => {
  const hash = createHash("sha256")
  const hashed = async function* () {
    for await (const chunk of receive(url, size)) {
      hash.update(chunk)
      yield chunk
    }
  }
  await pipeline(hashed, createWriteStream(file))
  if (hash.digest("hex") !== sha256) throw new Error("The downloaded update is damaged")
}

/** Every system brings one. On Windows others may be found first, which take the letter of a drive for a machine's name. */
const tar = process.platform === "win32" ? join(process.env["SystemRoot"] ?? "", "System32", "tar.exe") : "tar"

const unpack = async (file: string, folder: string) => {
  const { code } = await runProgram([tar, "-xzf", file, "-C", folder])
  if (code !== 0) throw new Error("The downloaded update could not be unpacked")
  if (process.platform !== "win32") await runProgram(["sync"])
}
