import { rmSync } from "node:fs"
import { basename, dirname, join } from "node:path"
import { application } from "../application.ts"
import { SETTINGS_STORE } from "./settingsKeys.ts"
import { SettingsStore } from "./SettingsStore.ts"
import { deleteStoreFileIfEmpty } from "./storeFiles.ts"

/** The store of this name. Its file lies in the user-data folder and is called just that. */
export const getStore = (name = SETTINGS_STORE): SettingsStore => new SettingsStore(storeFile(name))

export const removeStoreFile = (name: string): void => rmSync(storeFile(name), { force: true })

/** Tidies up after a deletion. Only stores that are made for a draft or a workspace disappear. */
export const removeStoreFileIfEmpty = async (name: string): Promise<void> => {
  const path = storeFile(name)
  await deleteStoreFileIfEmpty(dirname(path), basename(path))
}

/** Names come from the pages too, and must not lead out of the folder. */
const storeFile = (name: string) => {
  const isFileName = name !== "" && name !== "." && name !== ".." && !/[\\/]/.test(name)
  if (!isFileName) throw new Error(`Not a name of a settings store: ${JSON.stringify(name)}`)
  return join(application().userData, name)
}
