/**
 * What the service tells about itself, in a file of the state directory that only its user can read. A service that was
 * killed leaves its record behind.
 */
import { createHash } from "node:crypto"
import { readFileSync, renameSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { directoriesOf } from "../../foundation/environment/directories.ts"
import { InstallationVersion } from "../../foundation/environment/InstallationVersion.ts"

export interface ServiceRecord {
  readonly pid: number
  /** The Node that runs it. */
  readonly program: string
  /** Everything that it starts has this in its environment. */
  readonly mark: string
  readonly url: string
  readonly password: string
  /** Of its version and its settings: another service would be the same as long as this stays the same. */
  readonly build: string
  /** Whether an agent works on a session of the first generation. */
  readonly isWorking: boolean
}

/** One service for each. */
export const { state: stateFolder } = directoriesOf(process.env)

const file = join(stateFolder, "service.json")

/** What the engine is told of its models and their keys. */
const settings = ["TESSARET_CONFIG_CONTENT", "TESSARET_AUTH_CONTENT"]

/** That of a service which started now. */
export const currentBuild = (): string =>
  createHash("sha256")
    .update(JSON.stringify([InstallationVersion, ...settings.map((name) => process.env[name] ?? "")]))
    .digest("hex")

export const readRecord = (): ServiceRecord | undefined => {
  try {
    return JSON.parse(readFileSync(file, "utf8")) as ServiceRecord
  } catch {
    // There was none yet.
    return undefined
  }
}

export const writeRecord = (record: ServiceRecord): void => {
  const unfinished = `${file}.${record.pid}`
  writeFileSync(unfinished, JSON.stringify(record), { mode: 0o600 })
  renameSync(unfinished, file)
}
