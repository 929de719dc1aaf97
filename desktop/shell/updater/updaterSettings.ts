import { join } from "node:path"
import { readIfThere } from "../../files/readIfThere.ts"

/** What a build knows of its updates. */
export interface UpdateSource {
  /** The address of the document that names the newest version. */
  readonly feed: string
  /** The key for its signature, in the text form of public keys. */
  readonly publicKey: string
}

/** The folder of the version that runs: its packaging leaves the file there, if it was told of a feed. */
export const versionFolder = join(import.meta.dirname, "../../..")
export const UPDATE_SOURCE_FILE = "updates.json"

const written = readIfThere(join(versionFolder, UPDATE_SOURCE_FILE))
export const updateSource = written === undefined ? undefined : (JSON.parse(written) as UpdateSource)

/** Whether this build looks for updates. If not, the updater stays "disabled", and so do the menu's entries for it. */
export const UPDATER_ENABLED: boolean = updateSource !== undefined

/** Under this key of its own store, the updater keeps the version of an update that was downloaded. */
export const key = "ready"
