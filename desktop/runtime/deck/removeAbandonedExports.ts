import { readdir, rm, stat } from "node:fs/promises"
import { join } from "node:path"
import { STAGING } from "./runRuntimePptxExport.ts"

/** Decks and reports under their temporary names, and drafts of them. */
const unpublished = /^\.?export-v\d{3,}-[0-9a-f-]{36}\./

/** Removes what exports left that ended with their process. To be called while nothing exports the project. */
export const removeAbandonedExports = async (projectPath: string): Promise<void> => {
  const now = Date.now()
  for (const folder of [STAGING, "validation"].map((name) => join(projectPath, name))) {
    // Without a staging folder, nothing was ever exported.
    const names = await readdir(folder).catch(() => undefined)
    if (!names) return
    const paths = names.filter((name) => unpublished.test(name)).map((name) => join(folder, name))
    await Promise.allSettled(paths.map((path) => removeOlder(path, now)))
  }
}

/** What came since belongs to an export that has just begun. */
const removeOlder = async (path: string, time: number) => {
  if ((await stat(path)).mtimeMs < time) await rm(path, { force: true })
}
