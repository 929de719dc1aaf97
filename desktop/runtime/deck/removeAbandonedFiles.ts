import { readdir, rm, stat } from "node:fs/promises"
import { join } from "node:path"
import { PREFLIGHT } from "./runRuntimePagePreflight.ts"
import { STAGING } from "./runRuntimePptxExport.ts"

/** Decks and reports under their temporary names, and drafts of them. */
const isUnpublished = (name: string) => /^\.?export-v\d{3,}-[0-9a-f-]{36}\./.test(name)

const temporary: Readonly<Record<string, (name: string) => boolean>> = {
  [STAGING]: isUnpublished,
  validation: isUnpublished,
  svg_output: (name) => name.startsWith(PREFLIGHT),
}

/**
 * Removes what exports and checks of pages left that ended with their process. To be called while nothing exports or
 * checks the project.
 */
export const removeAbandonedFiles = async (projectPath: string): Promise<void> => {
  const now = Date.now()
  for (const [name, isTemporary] of Object.entries(temporary)) {
    const folder = join(projectPath, name)
    // Before the first export there is no staging folder.
    const names = await readdir(folder).catch(() => [])
    await Promise.allSettled(names.filter(isTemporary).map((file) => removeOlder(join(folder, file), now)))
  }
}

/** What came since belongs to work that has just begun. */
const removeOlder = async (path: string, time: number) => {
  if ((await stat(path)).mtimeMs < time) await rm(path, { force: true })
}
